/*
 * Replaces browser views with records in memory, so a test can act as the page and see what was
 * done to it. Each created view has one FakeView, kept under its id: the view given to the calling
 * code writes to it, and the test gets the same object from view. Events travel from emit to the
 * listeners added by on, while commands travel through send, which answers script calls with the
 * test's script function. createFakePage supplies the page that owns such views.
 */
import type { DesktopWindow, Sender } from "../../desktop/desktop";
import type {
  EmbeddedView,
  EmbeddedViews,
  ViewEvent,
  ViewOptions,
  ViewQuestion,
} from "../../desktop/embedded-views";

export interface FakeView {
  options: ViewOptions;
  /** Every address that it was told to load. */
  loaded: string[];
  isShown: boolean;
  /**
   * Turns false on destroy. The record itself stays, so a test can still look up a closed view.
   */
  isOpen: boolean;
  /** The ids of its page's frames. */
  frames: string[];
  /** What becomes of an address. */
  load(url: string): Promise<void>;
  /** Commands that change something, other than by scripts. */
  commands: { method: string; params: unknown }[];
  emit(event: ViewEvent): void;
  /** The page shows a dialog. Settles with what is answered. */
  ask(about: "alert" | "confirm" | "prompt", message: string): Promise<[boolean, string?]>;
  /** Its dialogs, for a user who answers them. */
  questions: ViewQuestion[];
}

interface FakeViewsInput {
  /** What the agents' script answers in the page. */
  script?(call: string, ...values: unknown[]): unknown;
  /** Settles when the page has time to answer. */
  untilIdle?(): Promise<void>;
}

/** Views without a browser: the test plays it. */
export function createFakeViews({ script = () => "", untilIdle }: FakeViewsInput = {}) {
  const made = new Map<string, FakeView>();

  async function send(view: FakeView, method: string, params: Record<string, unknown> = {}) {
    if (method === "Page.createIsolatedWorld") {
      // Holds the answer back until the test lets the page become idle.
      await untilIdle?.();
      return { executionContextId: 1 };
    }
    if (method === "Page.getFrameTree") return { frameTree: { frame: {} } };
    // Commands other than script evaluation are recorded and get an empty answer.
    if (method !== "Runtime.evaluate") {
      view.commands.push({ method, params });
      return {};
    }
    // Picks the function's name and its JSON arguments out of the expression:
    // __vantorAgent.click(...[1,"a"]) calls script("click", 1, "a"). The call must stand at the
    // end of the expression, and its arguments may contain line breaks.
    const call = /__vantorAgent\.(\w+)\(\.\.\.(.*)\)$/s.exec(String(params.expression));
    if (!call) return { result: {} };
    const [, name = "", values = "[]"] = call;
    return { result: { value: await script(name, ...JSON.parse(values)), objectId: "object" } };
  }

  const views: EmbeddedViews = {
    async create(_window, options) {
      const listeners = new Set<(event: ViewEvent) => void>();
      const view: FakeView = {
        options,
        loaded: [],
        isShown: false,
        isOpen: true,
        frames: ["top"],
        // A test may replace this at any time, as it is looked up on the record at each call.
        load: async () => undefined,
        commands: [],
        questions: [],
        emit(event) {
          for (const listener of listeners) listener(event);
        },
        // Connects two promises: the returned one tells the test what was answered, and answered
        // tells the code that the dialog is over.
        ask: (about, message) =>
          new Promise((resolve) => {
            // The promise below runs its function at once, so close is the real one before anybody
            // can answer.
            let close = () => {};
            const answered = new Promise<void>((done) => {
              close = done;
            });
            const answer = (accept: boolean, text?: string) => {
              resolve([accept, text]);
              close();
            };
            const question = { about, message, answer, answered };
            // Stored before the event goes out, so a listener already finds it in the list.
            view.questions.push(question);
            view.emit({ kind: "question", question });
          }),
      };
      // A later view with the same id takes the earlier one's place.
      made.set(options.id, view);
      const sender = ((method: string, params: Record<string, unknown>) =>
        send(view, method, params)) as EmbeddedView["send"];
      return {
        load(url) {
          // Noted before loading, so an address whose load fails is in the list too.
          view.loaded.push(url);
          return view.load(url);
        },
        reload: () => undefined,
        goBack: () => undefined,
        goForward: () => undefined,
        show() {
          view.isShown = true;
        },
        hide() {
          view.isShown = false;
        },
        destroy() {
          view.isOpen = false;
        },
        zoom: () => undefined,
        openDevTools: () => undefined,
        send: sender,
        // Frames share one sender, so their commands land in the same list. The ids are read at
        // each call, which lets a test add frames later.
        frames: async () => view.frames.map((id) => ({ id, send: sender })),
        on(listener) {
          listeners.add(listener);
          return () => listeners.delete(listener);
        },
      };
    },
  };
  return {
    views,
    view(id: string): FakeView {
      const view = made.get(id);
      if (!view) throw new Error(`There is no view ${id}`);
      return view;
    },
  };
}

/** A page that asks for views, and its end. */
export function createFakePage(pageId: number) {
  const listeners: (() => void)[] = [];
  const window = {
    pageId,
    onPageDestroyed: (listener: () => void) => void listeners.push(listener),
  } as DesktopWindow;
  const sender: Sender = { pageId, mainFrame: true, url: "", window };
  return {
    sender,
    end() {
      // Calls the listeners in the order in which they were added.
      for (const listener of listeners) listener();
    },
  };
}
