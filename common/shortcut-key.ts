const [FIRST_LETTER, LAST_LETTER] = [65, 90];

/**
 * What a key stands for in shortcuts. On keyboards for other letters than Latin ones the browser goes
 * by the key's place, where `keyCode` names a Latin letter.
 */
export function shortcutKey({ key, keyCode }: { key: string; keyCode: number }): string {
  const isLetter = keyCode >= FIRST_LETTER && keyCode <= LAST_LETTER;
  return (isLetter ? String.fromCharCode(keyCode) : key).toLowerCase();
}
