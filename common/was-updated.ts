/**
 * What fails with a part of Vantor that is loaded when it is needed, and that an update has taken away
 * by then. The user reads it as it stands.
 */
export const WAS_UPDATED = "Vantor was updated and has to be restarted.";
