import { expect, test } from "vitest";
import { processorTime } from "../../test/processor-time";
import { renderMarkdown } from "./render-markdown";

const rendered = (source: string, options = {}) => renderMarkdown(source, options).trimEnd();

test.each([
  ["raw HTML is text", "<b>bold</b>", "<p>&lt;b&gt;bold&lt;/b&gt;</p>"],
  ["a script link goes with its label", "see [this](JavaScript:alert(1)", "<p>see</p>"],
  ["only the label next to a script link", "[a] [b]( javascript:x) c", "<p>[a]  c</p>"],
  ["a script goes with its content", "a<script>b()\n\n# c</script >d", "<p>ad</p>"],
  ["a tag goes up to its end", 'a<img src="x"\nonerror=b>c</svg>', "<p>ac</p>"],
  ["images are left out", "![logo](img/logo.png) here", "<p> here</p>"],
  [
    "what looks dangerous in code is shown",
    "Use `<img src=x>` or\n\n```html\n<script>go()</script>\n```\n\n    <link rel=a>\n\nbut no <img>.",
    [
      "<p>Use <code>&lt;img src=x&gt;</code> or</p>",
      '<pre><code class="language-html">&lt;script&gt;go()&lt;/script&gt;',
      "</code></pre>",
      "<pre><code>&lt;link rel=a&gt;",
      "</code></pre>",
      "<p>but no .</p>",
    ].join("\n"),
  ],
  [
    "also in the cells of a table",
    "| Tag |\n|---|\n| `<img>` |\n| `<script>` <img> |",
    [
      "<table>\n<thead>\n<tr>\n<th>Tag</th>\n</tr>\n</thead>\n<tbody>",
      "<tr>\n<td><code>&lt;img&gt;</code></td>\n</tr>",
      "<tr>\n<td><code>&lt;script&gt;</code></td>\n</tr>\n</tbody>\n</table>",
    ].join("\n"),
  ],
  [
    "and in several cells of a row",
    "| `a` | `<b>` |\n|-|-|\n| `c` | <img>`d` |",
    [
      "<table>\n<thead>\n<tr>\n<th><code>a</code></th>\n<th><code>&lt;b&gt;</code></th>\n</tr>",
      "</thead>\n<tbody>\n<tr>\n<td><code>c</code></td>\n<td><code>d</code></td>\n</tr>",
      "</tbody>\n</table>",
    ].join("\n"),
  ],
  [
    "a backslash ends no code, but keeps a backtick from beginning it",
    "`C:\\` and `<img>`, \\`<img>`",
    "<p><code>C:\\</code> and <code>&lt;img&gt;</code>, ``</p>",
  ],
])("%s", (_rule, source, html) => {
  expect(rendered(source)).toBe(html);
});

test.each([
  ["docs/guide.md", true],
  ["#part", true],
  ["?page=2", true],
  ["https://example.com/a?b", true],
  ["mailto:me@example.com", false],
  ["ftp://example.com", false],
  ["/etc/passwd", false],
  ["//example.com", false],
  ["c:/windows", false],
  ["https://me:secret@example.com", false],
])("link to %s: %s", (href, isLink) => {
  const html = rendered(`[**x**](${href} "title")`);
  expect(html).toBe(
    isLink
      ? `<p><a href="${href}"><strong>x</strong></a></p>`
      : "<p><span><strong>x</strong></span></p>",
  );
});

test("finds addresses in running text only when asked, and only whole ones", () => {
  const text = "https://example.com example.com me@example.com 10.0.0.1 ftp://example.com";
  expect(rendered(text)).toBe(`<p>${text}</p>`);
  expect(rendered(text, { linkify: true })).toBe(
    '<p><a href="https://example.com">https://example.com</a> example.com me@example.com 10.0.0.1 <span>ftp://example.com</span></p>',
  );
  expect(rendered(text)).toBe(`<p>${text}</p>`);
});

test("leaves a place for each image", () => {
  expect(rendered('![a "b"](img/logo.png "c")', { localImages: true })).toBe(
    '<p><span class="markdown-image-placeholder" role="status" data-markdown-image-target="img/logo.png" data-markdown-image-alt="a &quot;b&quot;" data-markdown-image-title="c">Loading image…</span></p>',
  );
  expect(rendered("![a onerror=1](x.png)", { localImages: true })).toBe("");
});

test.each(["[", "<script", "<img ", "](javascript:", "`", "`a` ", "\\`` ", "<script>"])(
  "is done in no time with 100,000 times %s",
  (piece) => {
    const spent = processorTime();
    renderMarkdown(`${piece.repeat(100_000)}<img>`);
    expect(spent()).toBeLessThan(5000);
  },
);

test.each([
  ["backslashes beside code", `\`a\` ${"\\".repeat(1_000_000)} <img>`],
  ["very many pieces of code", `${"`a` ".repeat(200_000)}<img>`],
  ["a picture that is named like a link", `![href=${" ".repeat(1_000_000)}x](a.png)`],
])("is not held up by %s", (_case, source) => {
  expect(rendered(source, { localImages: true })).toMatch(/^<p>/);
});
