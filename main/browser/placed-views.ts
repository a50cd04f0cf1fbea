import type { ViewBounds } from "../../common/views";
import type { DesktopWindow, Sender } from "../../desktop/desktop";
import type { EmbeddedView, EmbeddedViews, ViewOptions } from "../../desktop/embedded-views";

/** A view on its way into a page, or there already. */
interface PlacedView {
  pageId: number;
  view: Promise<EmbeddedView>;
  isAttached: boolean;
  hasRoom: boolean;
}

/** In CSS pixels: less than that is no place for a view. */
const MIN_SIDE = 8;

/**
 * The views of one kind, by their ids. Each belongs to the page that asked for it, which shows one
 * of them at a time, and ends with that page.
 */
export function createPlacedViews(views: EmbeddedViews, onEnd: (id: string) => void) {
  const placed = new Map<string, PlacedView>();
  const followed = new WeakSet<DesktopWindow>();

  const own = ({ pageId }: Sender, id: string) => {
    const found = placed.get(id);
    return found?.pageId === pageId ? found : undefined;
  };

  function arrange({ view, isAttached, hasRoom }: PlacedView) {
    const isShown = isAttached && hasRoom;
    // Whoever asked for a view that could not be made was told so.
    void view.then((made) => (isShown ? made.show() : made.hide())).catch(() => undefined);
  }

  function end(id: string) {
    const ending = placed.get(id);
    if (!ending) return;
    placed.delete(id);
    void ending.view.then((made) => made.destroy()).catch(() => undefined);
    onEnd(id);
  }

  function endWithPage(window: DesktopWindow) {
    if (followed.has(window)) return;
    followed.add(window);
    window.onPageDestroyed(() => {
      for (const [id, { pageId }] of [...placed]) if (pageId === window.pageId) end(id);
    });
  }

  return {
    /** Made once: whoever asks again gets the same one, unless it is another page's. */
    async open({ window, pageId }: Sender, options: ViewOptions): Promise<EmbeddedView> {
      const { id } = options;
      const known = placed.get(id);
      if (known?.pageId === pageId) return known.view;
      if (known || !window) throw new Error("This view belongs to another page");
      endWithPage(window);
      const view = views.create(window, options);
      placed.set(id, { pageId, view, isAttached: false, hasRoom: true });
      view.catch(() => placed.get(id)?.view === view && end(id));
      return view;
    },
    has: (sender: Sender, id: string): boolean => own(sender, id) !== undefined,
    /** Takes the place of the one that this page has shown. False when there is none of that id. */
    attach(sender: Sender, id: string): boolean {
      const shown = own(sender, id);
      if (!shown) return false;
      for (const other of placed.values()) {
        if (other === shown || other.pageId !== sender.pageId || !other.isAttached) continue;
        other.isAttached = false;
        arrange(other);
      }
      shown.isAttached = true;
      arrange(shown);
      return true;
    },
    detach(sender: Sender, id: string): void {
      const hidden = own(sender, id);
      if (!hidden) return;
      hidden.isAttached = false;
      arrange(hidden);
    },
    detachAll({ pageId }: Sender): void {
      for (const each of placed.values()) {
        if (each.pageId !== pageId || !each.isAttached) continue;
        each.isAttached = false;
        arrange(each);
      }
    },
    setBounds(sender: Sender, id: string, { width, height }: ViewBounds): void {
      const sized = own(sender, id);
      const hasRoom = width >= MIN_SIDE && height >= MIN_SIDE;
      if (!sized || sized.hasRoom === hasRoom) return;
      sized.hasRoom = hasRoom;
      arrange(sized);
    },
    find: (sender: Sender, id: string): Promise<EmbeddedView> | undefined => own(sender, id)?.view,
    end(sender: Sender, id: string): void {
      if (own(sender, id)) end(id);
    },
  };
}
