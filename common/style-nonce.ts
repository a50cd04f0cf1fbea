/** The window takes style elements that carry it, and no others. */
export const STYLE_NONCE = "vantor-styles";
