const [FIRST_LETTER, LAST_LETTER] = [65, 90];

interface Key {
  key: string;
  keyCode: number;
  getModifierState?(name: string): boolean;
}

/**
 * What a key stands for in shortcuts. On keyboards for other letters than Latin ones the browser goes
 * by the key's place, where `keyCode` names a Latin letter. With AltGr a key is the sign that it writes.
 */
export function shortcutKey(event: Key): string {
  const { key, keyCode } = event;
  const isLetter = keyCode >= FIRST_LETTER && keyCode <= LAST_LETTER;
  const isSign = !isLetter || event.getModifierState?.("AltGraph");
  return (isSign ? key : String.fromCharCode(keyCode)).toLowerCase();
}
