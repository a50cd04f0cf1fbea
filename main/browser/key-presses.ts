interface KeyPress {
  key: string;
  code: string;
  /** Pages and the browser itself go by this number. */
  windowsVirtualKeyCode: number;
  /** Missing for keys that write nothing. */
  text?: string;
  modifiers?: number;
}

const SHIFT = 8;

/** Key, number, and what it writes. */
const NAMED_KEYS: [key: string, code: number, text?: string][] = [
  ["Enter", 13, "\r"],
  ["Tab", 9],
  ["Backspace", 8],
  ["Delete", 46],
  ["Insert", 45],
  ["Escape", 27],
  ["Home", 36],
  ["End", 35],
  ["PageUp", 33],
  ["PageDown", 34],
  ["ArrowLeft", 37],
  ["ArrowUp", 38],
  ["ArrowRight", 39],
  ["ArrowDown", 40],
  ...Array.from({ length: 12 }, (_, at): [string, number] => [`F${at + 1}`, 112 + at]),
];

const OTHER_NAMES: Record<string, string> = { return: "enter", esc: "escape", space: " " };

/** One press of the key that an agent names; nothing for a name that no key has. */
export function keyPress(name: string): KeyPress | undefined {
  const wanted = OTHER_NAMES[name.toLowerCase()] ?? name;
  const named = NAMED_KEYS.find(([key]) => key.toLowerCase() === wanted.toLowerCase());
  if (named) {
    const [key, windowsVirtualKeyCode, text] = named;
    return { key, code: key, windowsVirtualKeyCode, ...(text !== undefined && { text }) };
  }
  if ([...wanted].length !== 1) return undefined;
  return characterPress(wanted);
}

function characterPress(text: string): KeyPress {
  const capital = text.toUpperCase();
  const windowsVirtualKeyCode = /^[A-Z0-9 ]$/.test(capital) ? capital.charCodeAt(0) : 0;
  const press = { key: text, text, windowsVirtualKeyCode };
  if (text === " ") return { ...press, code: "Space" };
  if (/^\d$/.test(text)) return { ...press, code: `Digit${text}` };
  if (!/^[A-Z]$/.test(capital)) return { ...press, code: "" };
  const isCapital = text === capital;
  return { ...press, code: `Key${capital}`, ...(isCapital && { modifiers: SHIFT }) };
}
