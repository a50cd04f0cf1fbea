import { expect, test } from "vitest";
import { processorTime } from "../../test/processor-time";
import { sanitizeSvg } from "./sanitize-svg";

/** What stands between "«" and "»" must be gone. */
test.each([
  '<svg>a«<script>b</script>»c«<SCRIPT src="x"/>»</svg>',
  "<svg>«<foreignObject><div>x</div></foreignObject >»<g>y</g></svg>",
  '<svg« onload="a()"»><g« onclick = b»></g></svg>',
  '<svg><a« xlink:href="javascript:x()"»>y</a></svg>',
  '<svg><a href="https://example.com">y</a><use href="#id"/></svg>',
  '<svg><a« href="https://me:secret@example.com"»>y</a><a« href="../x"»>z</a></svg>',
  '<svg><image href="data:image/png;base64,x"/><image« href="data:image/svg+xml,x"»/></svg>',
  '<svg><g« style="background: url( \'//x\')"»/><g style="fill:url(#a)"/></svg>',
  "<svg>«<style>@import 'x'</style>»<style>a{}</style></svg>",
])("cleans %s", (marked) => {
  const dirty = marked.replace(/[«»]/g, "");
  expect(sanitizeSvg(` ${dirty}\n`)).toBe(marked.replace(/«[^»]*»/g, ""));
});

test.each([
  ["nothing", ""],
  ["something else", "<p>svg</p>"],
  ["a document type", "<!doctype svg><svg></svg>"],
  ["a script address in a label", "<svg><text>javascript:x</text></svg>"],
  ["an element that closes up", "<svg><scr<iframe></iframe>ipt x></svg>"],
  ["handlers within handlers", `<svg${" o".repeat(20_000)} onx=""${'nx=""'.repeat(20_000)}></svg>`],
  ["more than 5,000,000 characters", `<svg>${"x".repeat(4_999_990)}</svg>`],
])("refuses %s", (_case, svg) => {
  expect(sanitizeSvg(svg)).toBeUndefined();
});

test("finds handlers that only appear when others are gone", () => {
  expect(sanitizeSvg('<svg on onx="1"load="alert()"></svg>')).not.toMatch(/alert/);
  expect(sanitizeSvg(`<svg>${"x".repeat(4_999_989)}</svg>`)).toHaveLength(5_000_000);
});

test("is done in no time with a label of blanks", () => {
  const spent = processorTime();
  sanitizeSvg(`<svg><text>${" ".repeat(200_000)}x</text></svg>`);
  expect(spent()).toBeLessThan(1000);
});

test("is not held up by a style of blanks", () => {
  const svg = `<svg><g style="fill:url(${" ".repeat(1_000_000)}#a)"></g></svg>`;
  expect(sanitizeSvg(svg)).toBe(svg);
});
