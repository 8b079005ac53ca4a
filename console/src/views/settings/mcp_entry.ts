// Reads what people have of an MCP server: a command, an address, or the piece of mcp.json that its page gives.

export interface McpEntry {
  name: string;
  server: object;
}

/** The words of a command line, with quotes as a shell has them. */
function wordsOf(line: string): string[] {
  const found = line.match(/(?:[^\s"']+|"[^"]*"|'[^']*')+/g) ?? [];
  return found.map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, (_, double = '', single = '') => double + single));
}

/** A name that says something: of a package or a host. */
function nameFor(words: readonly string[]): string {
  const last = words.findLast((word) => !word.startsWith('-')) ?? 'server';
  return (last.split('/').at(-1) ?? last).replace(/@[\d.^~a-z]*$/, '') || 'server';
}

/** Empty when nothing can be made of it. A name holds only where there is one server. */
export function read(text: string, name: string): McpEntry[] {
  const trimmed = text.trim();
  if (/^https?:\/\//.test(trimmed))
    return [{ name: name || new URL(trimmed).hostname, server: { url: trimmed } }];
  if (!/^["{]/.test(trimmed)) {
    const [command, ...args] = wordsOf(trimmed);
    return command ? [{ name: name || nameFor([command, ...args]), server: { command, args } }] : [];
  }
  // Pages often leave out the braces around it.
  const json = trimmed.startsWith('{') ? trimmed : `{${trimmed.replace(/,\s*$/, '')}}`;
  const document = JSON.parse(json) as Record<string, unknown>;
  if ('command' in document || 'url' in document) return [{ name: name || 'server', server: document }];
  const servers = (document.mcpServers ?? document.servers ?? document) as Record<string, unknown>;
  const found = Object.entries(servers).filter(([, server]) => typeof server === 'object' && server !== null);
  return found.map(([own, server]) => ({ name: found.length === 1 && name ? name : own, server: server as object }));
}
