/*
 * Pushes bytes into the frame parser in various cuts and checks which messages come out; the
 * header reader and the encoder are also tried alone. A parser remembers what it was given, so a
 * test that pushes twice relies on the first push. `encodeMessage` builds the good input, `frame`
 * what the encoder would refuse or couldn't write.
 */
import { expect, test } from "vitest";
import { contentLength, createFrameParser, encodeMessage, LSP_BODY_LIMIT } from "./lsp-framing";

const frame = (body: string, header = `Content-Length: ${Buffer.byteLength(body)}`) =>
  Buffer.from(`${header}\r\n\r\n${body}`);

test("reads messages however the stream is cut", () => {
  const sent = [{ id: 1, text: "häuser 🏠" }, { id: 2 }, { id: 3, list: [1, 2] }];
  const stream = Buffer.concat(sent.map((message) => encodeMessage(message)));
  // With 1, 2 and 3 bytes the cuts fall inside the emoji's four bytes; with the full length three
  // messages come out of one push.
  for (const size of [1, 2, 3, 7, 50, stream.length]) {
    const parser = createFrameParser();
    const read: unknown[] = [];
    for (let at = 0; at < stream.length; at += size) {
      read.push(...(parser.push(stream.subarray(at, at + size)) ?? ["failed"]));
    }
    expect(read).toEqual(sent);
  }
});

test("skips a message that is too large and reads the next one", () => {
  const parser = createFrameParser();
  const length = 17 * 1024 * 1024;
  const read = [parser.push(Buffer.from(`Content-Length: ${length}\r\n\r\n`))];
  for (let left = length; left > 0; left -= 1024 * 1024) {
    read.push(parser.push(Buffer.alloc(Math.min(left, 1024 * 1024), "x")));
  }
  // `flat` would keep an `undefined`, so this also shows that no push failed.
  expect(read.flat()).toEqual([]);
  expect(parser.push(encodeMessage({ id: 1 }))).toEqual([{ id: 1 }]);
});

test("reads an answer of several MiB", () => {
  const body = JSON.stringify({ text: "x".repeat(5 * 1024 * 1024) });
  expect(createFrameParser().push(frame(body))).toHaveLength(1);
});

test.each([
  ["a list", frame("[]")],
  ["null", frame("null")],
  ["no JSON", frame("{")],
  ["an empty body", frame("")],
  ["no length", frame("{}", "Content-Type: x")],
  ["an endless header", Buffer.alloc(8193, "a")],
  ["a blank line first", Buffer.concat([Buffer.from("\r\n"), frame("{}")])],
])("never reads on after %s", (_case, bytes) => {
  const parser = createFrameParser();
  // The good message in front is lost as well: a push answers with messages or with nothing.
  expect(parser.push(Buffer.concat([encodeMessage({ id: 1 }), bytes]))).toBeUndefined();
  expect(parser.push(encodeMessage({ id: 2 }))).toBeUndefined();
});

test.each([
  ["Content-Length: 12", 12],
  ["content-length:007 ", 7],
  ["Content-Type: application/json\r\nContent-Length: 3", 3],
  ["Content-Length: 3\r\nContent-Length: 3", undefined],
  ["Content-Length: many", undefined],
  ["Content-Length: 99999999999999999999", undefined],
  ["Content-Length: 3\r\nno colon", undefined],
  ["Content-Length: 3\r\nempty: ", undefined],
])("takes %j for %s bytes", (header, length) => {
  expect(contentLength(header)).toBe(length);
});

test("sends nothing over the limit, in bytes", () => {
  // `{"text":""}` is 11 bytes, so 1,048,565 letters fill the body exactly; the header comes on
  // top.
  const room = LSP_BODY_LIMIT - JSON.stringify({ text: "" }).length;
  expect(encodeMessage({ text: "x".repeat(room) }).length).toBeGreaterThan(LSP_BODY_LIMIT);
  // As many characters, but `é` takes two bytes: the body is one byte over.
  expect(() => encodeMessage({ text: `${"x".repeat(room - 1)}é` })).toThrow(
    "Language server message is too large",
  );
});
