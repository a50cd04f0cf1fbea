import { type ElementAt, requireElement } from "./page-regions";

type Elements<Places extends Record<string, string>> = {
  [Name in keyof Places]: ElementAt<Places[Name]>;
};

/**
 * All elements of a panel in one go, each under a name of the panel's own:
 *
 *     const parts = elements({ count: "#estate-count", refresh: "button#estate-refresh" });
 */
export function elements<const Places extends Record<string, string>>(
  places: Places,
): Elements<Places> {
  const found = Object.entries(places).map(([name, place]) => [name, requireElement(place)]);
  return Object.fromEntries(found) as Elements<Places>;
}
