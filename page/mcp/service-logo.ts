/*
 * Draws the logo of a service, in its brand colour where an icon is known and as a neutral server
 * drawing in the text colour otherwise.
 */
import { drawing } from "../shell/svg";
import { MCP_BRAND_ICONS } from "./brand-icons";

/** Two servers, one above the other, each with a light. */
const MCP_NEUTRAL_ICON_PATH =
  "M4 3h16a2 2 0 0 1 2 2v4a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2zm2.5 2.5v3h3v-3zM4 13h16a2 2 0 0 1 2 2v4a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2v-4a2 2 0 0 1 2-2zm2.5 2.5v3h3v-3z";

export function serviceLogo(serviceId: string): SVGSVGElement {
  const brand = MCP_BRAND_ICONS[serviceId];
  // The even-odd rule cuts the small squares out of the neutral shape as holes.
  return brand
    ? drawing("mcp-logo mcp-brand", 24, [brand.path], { fill: `#${brand.colour}` })
    : drawing("mcp-logo", 24, [MCP_NEUTRAL_ICON_PATH], {
        fill: "currentColor",
        "fill-rule": "evenodd",
      });
}
