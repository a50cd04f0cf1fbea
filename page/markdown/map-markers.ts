const MARKER_LINE = /^[ \t]*<!-- vantor:map:[^\n]*?-->[ \t]*(?:\n|$)/gm;

/** Between these lines Vantor keeps the map of a project's blueprint. A reader has no use for them. */
export function withoutMapMarkers(markdown: string): string {
  return markdown.replace(MARKER_LINE, "");
}
