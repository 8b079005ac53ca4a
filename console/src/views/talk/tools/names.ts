// Tools of MCP servers have names that models can write: "mcp__git_hub__search_issues".
const pattern = /^mcp__(.+?)__(.+)$/;

/** The server that a tool comes from; nothing for those of the agent itself. */
export const serverOf = (tool: string) => pattern.exec(tool)?.[1]?.replaceAll('_', ' ');

export function toolName(tool: string): string {
  const name = pattern.exec(tool)?.[2];
  return name ? `${name.replaceAll('_', ' ')}, ${serverOf(tool)}` : tool;
}
