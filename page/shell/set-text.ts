/**
 * A text that is set again is laid out and read aloud again, and ends what a single undo takes back of
 * the user's typing elsewhere. So it is left alone while it is the same.
 */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}
