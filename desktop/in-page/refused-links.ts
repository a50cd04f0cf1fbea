/** Others would ask the system to start a program. The last one is the viewer of PDF files. */
const ALLOWED_SCHEME = /^(?:https?|about|blob|data|chrome-extension):/;

export type RefusedLink = { kind: "newWindow" | "download" | "blocked"; url: string };

export const linkAt = (event: Event) =>
  event
    .composedPath()
    .find(
      (node): node is HTMLAnchorElement => node instanceof HTMLAnchorElement && node.href !== "",
    );

/** With them a link opens elsewhere; its request would leave before anything else could hold it. */
export const asksForNewWindow = ({ ctrlKey, metaKey, shiftKey, button }: MouseEvent) =>
  ctrlKey || metaKey || shiftKey || button === 1;

export function refuseOtherSchemes(report: (link: RefusedLink) => void) {
  navigation.addEventListener("navigate", (event) => {
    const { url } = event.destination;
    if (ALLOWED_SCHEME.test(url) || !event.cancelable) return;
    event.preventDefault();
    report({ kind: "blocked", url });
  });
}
