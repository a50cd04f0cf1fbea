import { classifyMaterial } from "../../common/secrets/protected-material";

const MARKERS = ["private key", "access_token", "api_key", "password=", "secret="];

/** Whether a text must neither go to the hosted memory nor be shown as a summary. */
export function promptHasSecretMaterial(text: string): boolean {
  const lowered = text.toLowerCase();
  return (
    MARKERS.some((marker) => lowered.includes(marker)) ||
    classifyMaterial("", text).contentSensitive ||
    classifyMaterial(text, "").pathSensitive
  );
}
