import type { LayerOperations, LayerReport } from "../layer-operations";
import { createTabSurface, type TabSurface } from "./tab-surface";

/*
 * Frames and pictures of tabs, over the page's elements with `data-view="ID"`. They are kept in a
 * layer of their own: a frame that is moved loads anew, and one within a panel that is hidden for a
 * while comes back scrolled to its top.
 */
declare function vantorViewReport(report: string): void;

interface View {
  id: string;
  box: HTMLElement;
  frame?: HTMLIFrameElement;
  tab?: TabSurface;
  /** The developer tools of a tab, in the lower part of its place. */
  tools?: View;
  /** The page's element, as far as it is known. */
  place: Element | null;
  shown: boolean;
}

/** A place with a smaller side than this has no room for anything. */
const LEAST_SIDE = 8;

/** How much of its place a tab keeps beside its developer tools. */
const UPPER_PART = 0.55;

const ZOOM_KEY = /^[-+=_0]$|^(?:Digit0|Minus|Equal|Numpad(?:0|Add|Subtract))$/;

const views = new Map<string, View>();
const layer = document.createElement("div");
// Above the editor, below menus and dialogs.
layer.style.cssText = "position:fixed;inset:0;z-index:1;overflow:clip;pointer-events:none";
document.body.append(layer);

const report = (what: LayerReport) => vantorViewReport(JSON.stringify(what));

const sizes = new ResizeObserver(followAll);
addEventListener("resize", followAll);
followSharpness();
addEventListener("scroll", followAll, { capture: true, passive: true });
addEventListener("focusin", passFocusOn);
giveFocusBack();
// The page may make an element only after its view, or make it anew.
const places = new MutationObserver(() => {
  for (const view of views.values()) if (view.shown && !view.place?.isConnected) follow(view);
});
places.observe(document.body, { childList: true, subtree: true });

/** A preview zooms wherever the keyboard is; the page itself never does. */
addEventListener(
  "keydown",
  (event) => {
    const { ctrlKey, metaKey, key, code } = event;
    const preview = [...views.values()].find(
      ({ frame, box }) => frame && box.style.visibility === "visible",
    );
    if (!preview || !(ctrlKey || metaKey) || !(ZOOM_KEY.test(key) || ZOOM_KEY.test(code))) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    report({ id: preview.id, kind: "zoomKey", key, code });
  },
  true,
);

/** The window may move to another screen. */
function followSharpness() {
  const now = matchMedia(`(resolution: ${devicePixelRatio}dppx)`);
  const next = () => {
    followAll();
    followSharpness();
  };
  now.addEventListener("change", next, { once: true });
}

// The page's listeners are on the document or below it.
for (const type of ["keydown", "keyup"] as const) {
  addEventListener(type, (event) => {
    for (const { tab } of views.values()) tab?.takeKey(event);
  });
}

function followAll() {
  for (const view of views.values()) if (view.shown) follow(view);
}

/** Whoever sends the keyboard to a view's place means the view. */
function passFocusOn() {
  const { activeElement } = document;
  if (!activeElement?.hasAttribute("data-view")) return;
  const view = [...views.values()].find(({ place }) => place === activeElement);
  (view?.frame ?? view?.tab)?.focus();
}

/**
 * A dialog that closes gives the keyboard back, but not to a frame into which the user has clicked: the
 * page around it only knows that it has lost the keyboard.
 */
function giveFocusBack() {
  let frame: HTMLIFrameElement | undefined;
  addEventListener("blur", () => {
    frame = [...views.values()].find((view) => view.frame === document.activeElement)?.frame;
  });
  addEventListener("focusin", ({ target }) => {
    if (!(target as Element).closest("dialog")) frame = undefined;
  });
  addEventListener(
    "close",
    ({ target }) => {
      const { activeElement, body } = document;
      if (activeElement === body || (target as Element).contains(activeElement)) frame?.focus();
    },
    true,
  );
}

function follow(view: View) {
  const { id, tools } = view;
  if (!view.place?.isConnected) {
    if (view.place) sizes.unobserve(view.place);
    view.place = document.querySelector(`[data-view="${id}"]`);
    if (view.place) sizes.observe(view.place);
  }
  const area = view.place?.getBoundingClientRect();
  const hasRoom = area !== undefined && area.width >= LEAST_SIDE && area.height >= LEAST_SIDE;
  const isVisible = view.shown && hasRoom;
  for (const each of [view, tools]) {
    if (each) each.box.style.visibility = isVisible ? "visible" : "hidden";
  }
  // What is hidden keeps its size: its page would be laid out anew, and lose its place.
  if (!hasRoom) return;
  const { left, top, width, height } = area;
  const upper = tools ? Math.round(height * UPPER_PART) : height;
  put(view, left, top, width, upper);
  if (tools) put(tools, left, top + upper, width, height - upper);
  if (isVisible) passFocusOn();
}

function put({ box, tab }: View, left: number, top: number, width: number, height: number) {
  const sides = { left, top, width, height };
  for (const [side, size] of Object.entries(sides)) box.style.setProperty(side, `${size}px`);
  tab?.resized(width, height);
}

function add(id: string, content: Pick<View, "frame" | "tab">, ...parts: HTMLElement[]): View {
  const box = document.createElement("div");
  box.style.cssText = "position:absolute;visibility:hidden;overflow:clip;pointer-events:auto";
  // So that the page knows where a key was pressed.
  box.dataset.viewOver = id;
  box.append(...parts);
  layer.append(box);
  const view = { id, box, ...content, place: null, shown: false };
  views.set(id, view);
  return view;
}

function change(id: string, apply: (view: View) => void) {
  const view = views.get(id);
  if (view) apply(view);
}

function addTab(id: string): View {
  const tab = createTabSurface((what) => report({ id, ...what }));
  return add(id, { tab }, ...tab.elements);
}

const nextDocument = (frame: HTMLIFrameElement) =>
  new Promise((resolve) => frame.addEventListener("load", resolve, { once: true }));

const operations: LayerOperations = {
  addFrame(id, { sandbox, allow, background }) {
    const frame = document.createElement("iframe");
    if (sandbox !== undefined) frame.setAttribute("sandbox", sandbox);
    frame.allow = allow;
    frame.tabIndex = -1;
    frame.style.cssText = `border:0;width:100%;height:100%;background:${background}`;
    add(id, { frame });
  },
  addTab: (id) => void addTab(id),
  addTools: (id, toolsId) =>
    change(id, (view) => {
      view.tools = addTab(toolsId);
      follow(view);
    }),
  async load(id, url) {
    const { box, frame } = views.get(id) ?? {};
    if (!box || !frame) return;
    const loaded = nextDocument(frame);
    frame.src = url;
    // Only now: an empty frame would be one of the page's own, and could not leave.
    if (!frame.isConnected) box.append(frame);
    await loaded;
    passFocusOn();
    if (document.activeElement !== frame) return;
    // It may have got the keyboard before its document was there, which knows nothing of that.
    frame.blur();
    frame.focus();
  },
  async loaded(id) {
    const frame = views.get(id)?.frame;
    if (frame) await nextDocument(frame);
  },
  show: (id) =>
    change(id, (view) => {
      view.shown = true;
      follow(view);
    }),
  hide: (id) =>
    change(id, (view) => {
      view.shown = false;
      follow(view);
    }),
  remove: (id) =>
    change(id, ({ box, frame, tab, tools, place }) => {
      if (tools) operations.remove(tools.id);
      for (const owner of views.values()) {
        if (owner.tools?.id !== id) continue;
        delete owner.tools;
        follow(owner);
      }
      if (place) sizes.unobserve(place);
      // Whoever waits for its document waits no longer.
      frame?.dispatchEvent(new Event("load"));
      tab?.withdraw();
      box.remove();
      views.delete(id);
    }),
  zoom: (id, factor) =>
    change(id, ({ frame }) => {
      if (frame) frame.style.zoom = String(factor);
    }),
  draw: async (id, picture, type) => views.get(id)?.tab?.draw(picture, type),
  look: (id, cursor, tooltip) => views.get(id)?.tab?.look(cursor, tooltip),
  ask: async (id, question) => (await views.get(id)?.tab?.ask(question)) ?? null,
  withdraw: (id) => views.get(id)?.tab?.withdraw(),
  pointer: (id) => views.get(id)?.tab?.pointer() ?? { x: 0, y: 0 },
  pick: (id, picker) => views.get(id)?.tab?.pick(picker),
};

Object.assign(globalThis, { vantorViews: operations });
