// A language server whose behaviour stands in the documents that it is told of: each line may hold
// a word that it reacts to. It writes down what it received.
import { appendFileSync } from "node:fs";

/** @param {{ log: string, mute?: string[], initializeError?: string, stubborn?: boolean }} options */
export function serve({ log, mute = [], initializeError, stubborn = false }) {
  // The latest full text of each open document, by its URI.
  const documents = new Map();
  let unread = Buffer.alloc(0);

  process.stdin.on("data", (chunk) => {
    unread = Buffer.concat([unread, chunk]);
    // A chunk may hold part of a message or several, so this goes on until what is left is
    // incomplete.
    for (;;) {
      const end = unread.indexOf("\r\n\r\n");
      const length = Number(/Content-Length: (\d+)/.exec(unread.toString("latin1", 0, end))?.[1]);
      // Content-Length counts bytes, which is why the input stays a buffer. A header
      // "Content-Length: 20" ends at 18, so the message is complete at 18 + 4 + 20 = 42 bytes.
      if (end < 0 || unread.length < end + 4 + length) return;
      const message = JSON.parse(unread.toString("utf8", end + 4, end + 4 + length));
      unread = unread.subarray(end + 4 + length);
      // Logged before it is handled, so messages that are muted or cause a crash are in the log as
      // well.
      appendFileSync(log, `${JSON.stringify(message)}\n`);
      take(message);
    }
  });
  // A stubborn server outlives both the end of its input and the exit message, so it has to be
  // killed.
  process.stdin.on("end", () => stubborn || process.exit());

  function send(message) {
    const body = Buffer.from(JSON.stringify({ jsonrpc: "2.0", ...message }));
    process.stdout.write(`Content-Length: ${body.length}\r\n\r\n`);
    process.stdout.write(body);
  }

  function take({ id, method, params }) {
    if (mute.includes(method)) return;
    if (method === "initialize" && initializeError !== undefined) {
      send({ id, error: { code: 1, message: initializeError } });
    } else if (id !== undefined && method) {
      // A request without an entry in ANSWERS gets null as its result, as does one whose answer is
      // undefined.
      send({ id, result: ANSWERS[method]?.(params, documents) ?? null });
    } else if (method === "exit") {
      if (!stubborn) process.exit();
    } else {
      // The client's own responses end up here too. They have neither method nor text, so nothing
      // happens.
      follow(method, params);
    }
  }

  function follow(method, params) {
    const uri = params?.textDocument?.uri;
    if (method === "textDocument/didClose") documents.delete(uri);
    // An opened document brings its text directly, a changed one in its first change, which is
    // taken as the whole new text.
    const text = params?.textDocument?.text ?? params?.contentChanges?.[0]?.text;
    if (text === undefined) return;
    documents.set(uri, text);
    if (text.includes("crash()")) process.exit(3);
    // Sends a request whose id alone is 1,048,576 characters long.
    if (text.includes("ramble()")) send({ id: "x".repeat(2 ** 20), method: "workspace/any" });
    // Sends a header block without a Content-Length.
    if (text.includes("babble()")) process.stdout.write("I speak no protocol\r\n\r\n");
    const diagnostics = findAll(text, /mistake/g).map((range) => ({
      range,
      severity: 1,
      message: "This is a mistake",
      source: "fake",
      code: 7,
    }));
    // Sent after each new text, even with an empty list, so mistakes that are gone disappear at
    // the client.
    send({ method: "textDocument/publishDiagnostics", params: { uri, diagnostics } });
  }
}

const ANSWERS = {
  initialize: () => ({
    capabilities: { completionProvider: { triggerCharacters: ["."] } },
  }),
  "textDocument/hover": ({ textDocument, position }, documents) => ({
    contents: { kind: "plaintext", value: lineAt(documents, textDocument, position) },
  }),
  "textDocument/completion": ({ textDocument, position }, documents) => {
    // Offers the distinct words of the document, hyphens included; an unknown document gives none.
    const words = [...new Set(documents.get(textDocument.uri)?.match(/[\w-]+/g))];
    const before = lineAt(documents, textDocument, position).slice(0, position.character);
    // Goes back to the start of the word being typed, so the edit replaces it: after "a.co-lo" the
    // start is character 2. With no word there, it is the cursor itself.
    const start = { ...position, character: /[\w-]*$/.exec(before).index };
    // As much as real servers send for a style sheet.
    const documentation = words.includes("novel") ? "x".repeat(1024 * 1024) : "It is a _word_.";
    return words.map((label) => ({
      label,
      documentation,
      insertTextFormat: 2,
      textEdit: { range: { start, end: position }, newText: `${label}: $0;` },
    }));
  },
  "textDocument/definition": ({ textDocument, position }, documents) => {
    const word = wordAt(documents, textDocument, position);
    const text = documents.get(textDocument.uri) ?? "";
    // The first whole-word occurrence in the document counts as the definition.
    const [range] = findAll(text, new RegExp(`\\b${word}\\b`, "g"));
    return { uri: textDocument.uri, range };
  },
  "textDocument/references": ({ textDocument, position }, documents) => {
    const word = wordAt(documents, textDocument, position);
    const text = documents.get(textDocument.uri) ?? "";
    const ranges = findAll(text, new RegExp(`\\b${word}\\b`, "g"));
    return ranges.map((range) => ({ uri: textDocument.uri, range }));
  },
  "textDocument/formatting": ({ textDocument }, documents) =>
    findAll(documents.get(textDocument.uri) ?? "", / {2,}/g).map((range) => ({
      range,
      newText: " ",
    })),
};

function lineAt(documents, { uri }, { line }) {
  return documents.get(uri)?.split("\n")[line] ?? "";
}

/**
 * Goes back from the cursor to the word's start, then reads to its end: in "let total" at
 * character 6, the start is 4 and the word is "total".
 */
function wordAt(documents, document, position) {
  const line = lineAt(documents, document, position);
  const start = /\w*$/.exec(line.slice(0, position.character)).index;
  return /^\w*/.exec(line.slice(start))[0];
}

/**
 * Searches line by line, so a match cannot span lines. Lines and characters count from 0 and the
 * end is exclusive: "a mistake" gives characters 2 to 9. The pattern needs the g flag, or matchAll
 * throws.
 */
function findAll(text, pattern) {
  return text.split("\n").flatMap((content, line) =>
    [...content.matchAll(pattern)].map(({ 0: found, index }) => ({
      start: { line, character: index },
      end: { line, character: index + found.length },
    })),
  );
}
