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

/** Of a container. What stands before it are options with their values. */
const image = /^[a-z\d][\w.-]*(:\d+)?(\/[\w.-]+)+(:[\w.-]+)?$/;

/** That of the program, package or image. What follows it may be a key, and models read the name. */
function nameFor(words: readonly string[]): string {
  const first = /^(docker|podman)$/.test(words[0] ?? '') ? words.findIndex((word) => image.test(word)) : 0;
  const own = words.slice(Math.max(first, 0)).filter((word) => !word.startsWith('-'));
  const found = own.map((word) => word.split('/').at(-1) ?? '').find((name) => name && !runners.test(name));
  return found?.replace(/[@:][\d.^~a-z]*$/, '') || 'server';
}

/**
 * Empty when nothing can be made of it. A name holds only where there is one server. One that nobody has chosen is
 * none of those taken: a server takes the place of its namesake.
 */
export function read(text: string, name: string, taken: readonly string[]): McpEntry[] {
  const free = (wanted: string) => {
    let found = wanted;
    for (let number = 2; taken.includes(found); number++) found = `${wanted}-${number}`;
    return found;
  };
  const trimmed = text.trim();
  if (/^https?:\/\//.test(trimmed))
    return [{ name: name || free(new URL(trimmed).hostname), server: { url: trimmed } }];
  if (!/^["{]/.test(trimmed)) {
    const words = wordsOf(trimmed);
    const isVariable = (word: string) => /^[A-Za-z_]\w*=/.test(word);
    const variables = words.slice(0, words.findIndex((word) => !isVariable(word)));
    const [command, ...args] = words.slice(variables.length);
    if (!command || isVariable(command)) return [];
    const env = Object.fromEntries(variables.map((word) => word.split(/=(.*)/s, 2)));
    const server = { command, args, ...(variables.length > 0 && { env }) };
    return [{ name: name || free(nameFor([command, ...args])), server }];
  }
  // Pages often leave out the braces around it.
  const json = trimmed.startsWith('{') ? trimmed : `{${trimmed.replace(/,\s*$/, '')}}`;
  const document = JSON.parse(json) as Record<string, unknown>;
  if ('command' in document || 'url' in document) return [{ name: name || free('server'), server: document }];
  const servers = (document.mcpServers ?? document.servers ?? document) as Record<string, unknown>;
  const found = Object.entries(servers).filter(([, server]) => typeof server === 'object' && server !== null);
  return found.map(([own, server]) => ({ name: found.length === 1 && name ? name : own, server: server as object }));
}
