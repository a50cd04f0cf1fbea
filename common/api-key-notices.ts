/** What the user is told where no API key can be kept or checked. */
export const KEY_NOTICES = {
  required: "API key required.",
  locked: "Unlock the vault in Security before connecting an API key.",
  absent: "Create and unlock the vault in Security before connecting an API key.",
};
