/*
 * Turns a memory surface into what the page shows: a caption, whether there is a list, and a card
 * with one way out. An online service ends the matter at once, with no caption and no card.
 * Otherwise one flag, showBrowser, decides both the caption's ending and which of two card
 * builders runs, so the texts agree on whether local documents can be read. Nothing here keeps
 * state or calls out; the page carries out the action that the card names.
 */
import type { MemorySurface } from "../../common/memory-surface";

/**
 * In the page's recover(), manage_scope and configure_memory just open another view,
 * reauthenticate signs in first, and the remaining two go straight to refreshing the link. No card
 * built here carries configure_memory: it is what the page falls back to while there is no card.
 */
export type RecoveryAction =
  "manage_scope" | "reauthenticate" | "refresh_authentication" | "configure_memory" | "retry";

/** What is wrong with the memory, and the one thing to do about it. */
interface MemoryRecoveryCard {
  title: string;
  explanation: string;
  actionLabel: string;
  action: RecoveryAction;
}

interface MemoryPageView {
  /** Empty while the hosted memory can be used. */
  caption: string;
  /** There is something to list, also while the hosted memory can't be used. */
  showBrowser: boolean;
  /**
   * Left out exactly when the hosted memory is online; the page hides its recovery area by that.
   */
  card?: MemoryRecoveryCard;
}

/** How the page stands by the hosted memory and by what there is on this machine. */
export function presentMemoryPage(surface: MemorySurface): MemoryPageView {
  const { active, remoteOnline, canBrowseLocally } = surface;
  if (remoteOnline) return { caption: "", showBrowser: true };
  // Without a project nothing is listed, whatever the engine's index holds.
  const showBrowser = active && canBrowseLocally;
  return {
    caption: `-  ${offlineCaption(surface, showBrowser)}`,
    showBrowser,
    card: showBrowser ? memoryRecoveryForLocalFallback(surface) : memoryRecoveryForSurface(surface),
  };
}

/**
 * The order matters: a needed sign-in hides a degraded service. With "Degraded", no sign-in needed
 * and a list to show, the result is "Remote Memory degraded · local Memory available"; the
 * service's own label appears just when there is no list.
 */
function offlineCaption(surface: MemorySurface, canBrowse: boolean): string {
  const { serviceLabel, teamAuthRequired } = surface;
  const local = canBrowse ? " · local Memory available" : "";
  if (teamAuthRequired) return `Authenticate to Vantor Team${local}`;
  if (serviceLabel === "Degraded") return `Remote Memory degraded${local}`;
  return canBrowse ? `Remote sync offline${local}` : serviceLabel;
}

/**
 * The local sentence brings its own leading space, because it is set directly after a full stop;
 * left empty, it leaves no gap.
 */
function authenticationCard({ isSignedOut }: MemorySurface, local = ""): MemoryRecoveryCard {
  return {
    title: "Authenticate to your Vantor Team",
    explanation: isSignedOut
      ? `You are not signed in to Vantor.${local} Authenticate to use remote Memory.`
      : `Your Vantor Team session expired or was rejected.${local} Authenticate again to reconnect remote Memory.`,
    actionLabel: "Authenticate",
    action: "reauthenticate",
  };
}

/** For when there is nothing to list. */
function memoryRecoveryForSurface(surface: MemorySurface): MemoryRecoveryCard {
  // The reason alone picks the card here. A reason without a case of its own, such as
  // project_unresolved, ends at the default and sends the user to choose a project.
  switch (surface.memoryReason) {
    case "not_signed_in":
      return authenticationCard(surface);
    case "team_unavailable":
      return {
        title: "Remote Memory unavailable",
        explanation: "Your account’s Memory service is disabled or temporarily unavailable.",
        actionLabel: "Refresh authentication",
        action: "refresh_authentication",
      };
    case "service_unreachable":
      return {
        title: "Memory service unreachable",
        explanation:
          "Vantor could not reach your account’s remote Memory service. Check your connection and try again.",
        actionLabel: "Try again",
        action: "retry",
      };
    case "request_failed":
      return {
        title: "Memory request failed",
        explanation: "The last Memory request failed. Your local project data is unchanged.",
        actionLabel: "Try again",
        action: "retry",
      };
    default:
      return {
        title: "No active project",
        explanation: "Select a project in Workspace Scope so Vantor knows which Memory to open.",
        actionLabel: "Manage Workspace Scope",
        action: "manage_scope",
      };
  }
}

/** For beside the list of what there is on this machine. */
function memoryRecoveryForLocalFallback(surface: MemorySurface): MemoryRecoveryCard {
  // Asked first, so that a service's detail or a degraded label can't take the place of the
  // sign-in, which retrying would not bring about.
  if (surface.teamAuthRequired) {
    return authenticationCard(surface, " Local Memory remains available.");
  }
  // Either sign is enough: a failed request counts as degraded even while the label says
  // "Offline".
  const isDegraded =
    surface.serviceLabel === "Degraded" || surface.memoryReason === "request_failed";
  // A detail of nothing but spaces is empty after trimming, so the text made here takes over.
  const reason = surface.remoteDetail.trim() || remoteFailure(surface, isDegraded);
  return {
    title: isDegraded ? "Remote Memory degraded" : "Remote Memory unavailable",
    explanation: `${reason} Local files and the local Memory index remain available for browsing and search.`,
    actionLabel: "Try remote again",
    action: "retry",
  };
}

function remoteFailure({ memoryReason }: MemorySurface, isDegraded: boolean): string {
  if (isDegraded) {
    return "Corvendex reports that Memory is degraded. Your Vantor Team sign-in is still valid.";
  }
  return memoryReason === "service_unreachable"
    ? "Vantor could not reach Corvendex."
    : "Corvendex reports that your account’s Memory service is disabled or unavailable.";
}
