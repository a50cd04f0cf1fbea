import type { ProviderConnections } from "../../common/provider-snapshots";
import type { ProviderId, SettingsPatch } from "../../common/settings";
import { createFocusKeeper } from "../shell/keep-focus";
import type { OneAtATime } from "../shell/one-at-a-time";
import { requireElement } from "../shell/page-regions";

export const STATUS_UNREADABLE = "The provider status could not be read.";

export type ProviderView = ProviderConnections[ProviderId];

/** What a card reaches of its page. */
export interface CardHooks {
  /** Runs an action, unless another one of the page runs. */
  act: OneAtATime;
  onPainted(view: ProviderView): void;
  /** A provider may take turns now, or no longer. */
  onProviderReady(): void;
}

interface CardKind<View> {
  /** As in the names of its elements: `provider-cursor-state`. */
  name: string;
  isView(value: unknown): value is View;
  /** What this card has beside the others. */
  paint(view: View): void;
}

export type ProviderCard = ReturnType<typeof createProviderCard>;

/** What the cards have in common: the state, opening and closing, and how an action runs. */
export function createProviderCard<View extends ProviderView>(
  { name, isView, paint: paintOwn }: CardKind<View>,
  hooks: CardHooks,
) {
  const card = requireElement(`#provider-${name}`);
  const part = (suffix: string): HTMLElement => requireElement(`#provider-${name}-${suffix}`);
  const button = (suffix: string) => part(suffix) as HTMLButtonElement;
  const [toggle, body, state, auth] = [button("toggle"), part("body"), part("state"), part("auth")];
  const giveFocusBack = createFocusKeeper([body], toggle);
  /** How many buttons wait for an answer. The keyboard waits there with them. */
  let waiting = 0;

  toggle.disabled = false;
  toggle.addEventListener("click", () => {
    body.hidden = !body.hidden;
    toggle.ariaExpanded = String(!body.hidden);
    card.dataset.open = toggle.ariaExpanded;
  });

  function keepFocus() {
    if (waiting === 0) giveFocusBack();
  }

  /** The button can't be pressed again until the answer is there. */
  async function disabledDuring<T>(pressed: HTMLButtonElement, request: () => Promise<T>) {
    waiting += 1;
    pressed.disabled = true;
    try {
      return await request();
    } finally {
      waiting -= 1;
      pressed.disabled = false;
      keepFocus();
    }
  }

  function showDetail(text: string) {
    const detail = part("detail");
    detail.textContent = text;
    detail.hidden = text === "";
  }

  function showFailure() {
    state.textContent = STATUS_UNREADABLE;
  }

  /** A view that fails its check changes nothing but the text of the state. */
  function paint(view: unknown) {
    if (!isView(view)) return showFailure();
    state.textContent = view.stateLabel;
    auth.textContent = `Authentication: ${view.authLabel}`;
    card.dataset.connected = String(view.connected);
    showDetail(view.detail);
    paintOwn(view);
    keepFocus();
    hooks.onPainted(view);
  }

  return {
    part,
    button,
    paint,
    showDetail,
    showFailure,
    keepFocus,
    disabledDuring,

    /** The button asks for a new view. What it can do afterwards, the view decides. */
    onPress(suffix: string, request: () => Promise<unknown>) {
      const pressed = button(suffix);
      pressed.addEventListener("click", () =>
        hooks.act(async () => {
          try {
            paint(await disabledDuring(pressed, request));
            hooks.onProviderReady();
          } catch {
            showFailure();
          }
        }),
      );
    },

    /** The button opens something outside, whatever the provider's state. */
    onOpen(suffix: string, open: () => Promise<unknown>) {
      const opener = button(suffix);
      opener.disabled = false;
      opener.addEventListener("click", () => void open().catch(() => undefined));
    },

    /** The new state follows from the main process. */
    async changeSettings(patch: SettingsPatch) {
      try {
        await vantor.settings.patch(patch);
        hooks.onProviderReady();
      } catch {
        showFailure();
      }
    },
  };
}
