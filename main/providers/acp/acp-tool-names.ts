const VANTOR_SERVER = "vantor-(?:external|workspace)(?:-[0-9a-f]{16})?";

const SERVER_NAME = new RegExp(`^${VANTOR_SERVER}$`);
/** As the Claude adapter and the Cursor agent title the tools of a server. */
const TOOL_TITLE = new RegExp(`^(?:mcp__${VANTOR_SERVER}__|${VANTOR_SERVER}-[A-Za-z0-9_]+: )`);

/** One of the tool servers that Vantor attaches to a turn. */
export function isVantorServerName(name: string): boolean {
  return SERVER_NAME.test(name);
}

/** The title claims that its tool comes from such a server. */
export function looksLikeVantorMcpTitle(title: string): boolean {
  return TOOL_TITLE.test(title);
}

export function mcpToolOfTitle(title: string): string {
  const separator = title.startsWith("mcp__") ? "__" : ": ";
  const at = title.lastIndexOf(separator);
  return at < 0 ? title : title.slice(at + separator.length);
}
