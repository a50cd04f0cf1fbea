import { createTimedNotice, setInlineNotice } from "../shell/notices";
import { findElement } from "../shell/page-regions";

/** Tells below the chat how it went with a file that an agent has named. */
export function createPathNotice() {
  const place = findElement("#agent-path-notice");
  const notice = createTimedNotice((spec) => {
    if (place) setInlineNotice(place, spec, () => notice.clear());
  });
  return notice.show;
}
