// Signs in to a provider by the engine's own package, which knows how. To try it by hand, in the folder of
// the engine's package:
//
//   node --input-type=module -e "$(cat helper.mjs)" openai
//
// It writes an event a line, and reads an answer a line: {"token": "…", "code": "…"}.
import fs from 'node:fs';
import path from 'node:path';
import readline from 'node:readline';

const provider = process.argv[1] ?? process.argv[2];
const say = (event) => process.stdout.write(`${JSON.stringify(event)}\n`);
const reason = (error) => (error instanceof Error ? error.message : String(error));

// The package's name may have a scope. It lies where node looks for packages of this folder.
function packageName() {
  for (let folder = process.cwd(); ; folder = path.dirname(folder)) {
    const packages = path.join(folder, 'node_modules');
    const names = fs.existsSync(packages) ? fs.readdirSync(packages) : [];
    const scopes = names.filter((name) => name.startsWith('@')).map((scope) => `${scope}/nimbo-ai`);
    const found = ['nimbo-ai', ...scopes].find((name) => fs.existsSync(path.join(packages, name)));
    if (found || folder === path.dirname(folder)) return found ?? 'nimbo-ai';
  }
}

async function findLogin() {
  let builtinProviders;
  try {
    ({ builtinProviders } = await import(`${packageName()}/providers/all`));
  } catch (error) {
    say({ type: 'error', message: `OAuth requires the bundled nimbo runtime: ${reason(error)}` });
    process.exit(0);
  }
  const oauth = builtinProviders().find(({ id }) => id === provider)?.auth?.oauth;
  if (oauth) return oauth;
  say({ type: 'error', message: `OAuth is not available for ${provider}` });
  process.exit(0);
}

const questions = new Map();
let asked = 0;

function ask({ type, message, placeholder, options, signal }) {
  const token = `oauth-${provider}-${++asked}`;
  return new Promise((resolve, reject) => {
    const cancel = () => {
      questions.delete(token);
      reject(new Error('Login cancelled'));
    };
    if (signal?.aborted) return cancel();
    signal?.addEventListener('abort', cancel, { once: true });
    questions.set(token, (answer) => {
      signal?.removeEventListener('abort', cancel);
      resolve(answer);
    });
    if (type === 'select') say({ type: 'select_request', message, options, token });
    else say({ type: 'prompt_request', message, placeholder, token });
  });
}

const notices = {
  auth_url: ({ url, instructions }) => ({ type: 'auth', url, instructions: instructions ?? null, token: '' }),
  device_code: (notice) => ({ ...notice, type: 'device_code' }),
  progress: ({ message }) => ({ type: 'progress', message }),
  info: ({ message, links = [] }) => ({
    type: 'progress',
    message: [message, ...links.map(({ label, url }) => (label ? `${label}: ${url}` : url))].filter(Boolean).join('\n'),
  }),
};

readline.createInterface({ input: process.stdin }).on('line', (line) => {
  try {
    const { token, code } = JSON.parse(line);
    const answer = questions.get(token);
    questions.delete(token);
    answer?.(typeof code === 'string' ? code : '');
  } catch {
    // Whoever tries it by hand may type anything.
  }
});

const login = await findLogin();
const person = {
  signal: new AbortController().signal,
  prompt: ask,
  notify: (notice) => notices[notice.type] && say(notices[notice.type](notice)),
};
// Some providers take this machine's id as a text, others call for it.
const id = process.env.CORVID_DEVICE_ID;
const read = () => id;
const getDeviceId = id ? Object.assign(read, { toString: read, valueOf: read, toJSON: read }) : undefined;
try {
  say({ type: 'success', credential: await login.login(person, { getDeviceId }) });
} catch (error) {
  say({ type: 'error', message: reason(error) });
}
