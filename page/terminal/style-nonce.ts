import { STYLE_NONCE } from "../../common/style-nonce";

/**
 * The emulator makes style elements of its own, and the window takes only those with the nonce.
 * From the first call on every one that is created here gets it.
 */
export function installStyleNonce(): void {
  const { dataset } = document.documentElement;
  if (dataset.styleNonce !== undefined) return;
  dataset.styleNonce = "";
  const create = document.createElement;
  document.createElement = (...request: Parameters<typeof create>) => {
    const element = create.apply(document, request);
    if (element instanceof HTMLStyleElement) element.nonce = STYLE_NONCE;
    return element;
  };
}
