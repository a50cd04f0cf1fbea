import { linkAt } from "./refused-links";

/** Holds no address that can be read: the browser shows nothing for it. What follows keeps its end. */
const UNREADABLE = "//[/";

/**
 * The browser shows where a link under the mouse leads, over the window's status line. An address of the
 * document's own host means nothing to anybody, so such a link has none until it is used.
 */
export function hideOwnAddresses() {
  let hidden: { link: HTMLAnchorElement; address: string } | undefined;

  function giveBack() {
    hidden?.link.setAttribute("href", hidden.address);
    hidden = undefined;
  }

  function hide(event: MouseEvent) {
    const link = linkAt(event);
    if (event.buttons !== 0 || link === hidden?.link) return;
    giveBack();
    const address = link?.getAttribute("href");
    if (!link || typeof address !== "string" || link.host !== location.host) return;
    hidden = { link, address };
    const look = lookOf(link);
    const animations = link.getAnimations();
    link.setAttribute("href", UNREADABLE + address);
    // Some pages style links by their address. Without it such a link could shrink away from the mouse.
    const isStyled =
      lookOf(link) !== look || link.getAnimations().some((each) => !animations.includes(each));
    if (isStyled) link.setAttribute("href", address);
  }

  for (const type of ["mouseover", "mousemove"] as const) addEventListener(type, hide, true);
  for (const type of ["mousedown", "click", "auxclick", "copy", "mouseout"] as const) {
    addEventListener(type, giveBack, true);
  }
}

function lookOf(link: HTMLAnchorElement) {
  const style = getComputedStyle(link);
  return [...style].map((name) => style.getPropertyValue(name)).join();
}
