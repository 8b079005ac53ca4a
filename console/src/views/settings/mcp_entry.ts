// Reads what people have of an MCP server: a command, an address, or the piece of mcp.json that its page gives.

export interface McpEntry {
  name: string;
  server: { command?: unknown; url?: unknown };
}

/** The words of a command line, with quotes as a shell has them. It may go on behind a "\" at the end of a line. */
function wordsOf(line: string): string[] {
  const found = line.replace(/\\\r?\n/g, ' ').match(/(?:[^\s"']+|"[^"]*"|'[^']*')+/g) ?? [];
  return found.map((word) => word.replace(/"([^"]*)"|'([^']*)'/g, (_, double = '', single = '') => double + single));
}

/** What only starts others. */
const runners = /^(npx|npm|pnpm|yarn|bunx?|uvx?|pipx|node|deno|python[\d.]*|exec|dlx|run)$/;

/** That of the program or package. What follows it may be a key, and models read the name. */
function nameFor(words: readonly string[]): string {
  const names = words.filter((word) => !word.startsWith('-')).map((word) => word.split('/').at(-1) ?? '');
  const found = names.find((name) => name && !runners.test(name)) ?? 'server';
  return found.replace(/@[\d.^~a-z]*$/, '') || 'server';
}

/** Empty when nothing can be made of it. A name holds only where there is one server. */
export function read(text: string, name: string): McpEntry[] {
  const trimmed = text.trim();
  if (/^https?:\/\//.test(trimmed))
    return [{ name: name || new URL(trimmed).hostname, server: { url: trimmed } }];
  if (!/^["{]/.test(trimmed)) {
    const words = wordsOf(trimmed);
    const isVariable = (word: string) => /^[A-Za-z_]\w*=/.test(word);
    const variables = words.slice(0, words.findIndex((word) => !isVariable(word)));
    const [command, ...args] = words.slice(variables.length);
    if (!command || isVariable(command)) return [];
    const env = Object.fromEntries(variables.map((word) => word.split(/=(.*)/s, 2)));
    const server = { command, args, ...(variables.length > 0 && { env }) };
    return [{ name: name || nameFor([command, ...args]), server }];
  }
  // Pages often leave out the braces around it.
  const json = trimmed.startsWith('{') ? trimmed : `{${trimmed.replace(/,\s*$/, '')}}`;
  const document = JSON.parse(json) as Record<string, unknown>;
  if ('command' in document || 'url' in document) return [{ name: name || 'server', server: document }];
  const servers = (document.mcpServers ?? document.servers ?? document) as Record<string, unknown>;
  const found = Object.entries(servers).filter(([, server]) => typeof server === 'object' && server !== null);
  return found.map(([own, server]) => ({ name: found.length === 1 && name ? name : own, server: server as object }));
}
