// Measures the console in a real browser: its first load, and then a long conversation with files and a terminal
// beside it.
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { openWorkbench } from '../tests/browser/workbench.mjs';

const consoleFolder = fileURLToPath(new URL('../console/', import.meta.url));
const entries = 5000;
const session = '5e551011-0000-4000-8000-000000000000';

const show = (figure, unit) => `${figure.toFixed(figure < 100 ? 1 : 0)} ${unit}`;

/** The aim is a limit, or one above or in times of what the peer needs, which then says how quiet the machine is. */
function tell(name, work, figure, unit, limit, peer) {
  const [reached, aim] = !peer
    ? [figure <= limit, `at most ${limit} ${unit}`]
    : peer.isTimes
      ? [figure <= peer.figure * limit, `at most ${limit} times`]
      : [figure <= peer.figure + limit, `at most ${limit} ${unit} more`];
  const beside = peer ? `; ${peer.name}: ${show(peer.figure, unit)}` : '';
  console.log(`${name}: ${work}\n  ${show(figure, unit)}${beside}; aim: ${aim}${reached ? '' : ' - MISSED'}`);
}

/** Scrolls as fast as a hand turns the wheel. Returns how long frames took, the quickest first. */
async function scrollUp(scroller) {
  return scroller.evaluate(async (element) => {
    const times = [];
    for (let last = performance.now(), end = last + 8000; last < end;) {
      element.scrollTop -= 60;
      const now = await new Promise(requestAnimationFrame);
      times.push(now - last);
      last = now;
    }
    return times.slice(1).sort((a, b) => a - b);
  });
}
/** How long a letter takes from the key until it is drawn. */
async function type(box) {
  await box.focus();
  const times = await box.evaluateHandle((element) => {
    const list = [];
    element.addEventListener('keydown', ({ timeStamp }) =>
      requestAnimationFrame(() => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => list.push(performance.now() - timeStamp);
        port2.postMessage(null);
      }),
    );
    return list;
  });
  // Faster than anybody types, letters would wait for each other.
  await box.pressSequentially('a'.repeat(100), { delay: 50 });
  const sorted = (await times.jsonValue()).sort((a, b) => a - b);
  return sorted[Math.floor(sorted.length / 2)];
}
const most = (times) => times[Math.floor(times.length * 0.99)];

/** How long it takes until a text shows on the page, from the moment in which `begin` is called there. */
async function untilShown(page, text, begin) {
  const start = await page.evaluate(() => performance.now());
  await begin();
  return page.evaluate(
    async ([text, start]) => {
      const says = (root) =>
        root.textContent?.includes(text) || [...root.querySelectorAll('*')].some(({ shadowRoot }) => shadowRoot && says(shadowRoot));
      while (!says(document.body)) await new Promise(requestAnimationFrame);
      return performance.now() - start;
    },
    [text, start],
  );
}

/** A page with nothing but the editor and the terminal that the console uses. */
async function openPeer(context, files) {
  const { buildSync } = createRequire(join(consoleFolder, 'package.json'))('esbuild');
  const contents = `
    import { javascript } from '@codemirror/lang-javascript';
    import { defaultHighlightStyle, syntaxHighlighting } from '@codemirror/language';
    import { EditorView, lineNumbers } from '@codemirror/view';
    import { Terminal } from '@xterm/xterm';
    const parent = document.body;
    const extensions = [lineNumbers(), javascript({ typescript: true }), syntaxHighlighting(defaultHighlightStyle)];
    window.edit = async (name) => new EditorView({ parent, extensions, doc: await (await fetch(name)).text() });
    window.print = async (name) => {
      const text = await (await fetch(name)).text();
      const terminal = new Terminal({ scrollback: 5000 });
      terminal.open(parent);
      for (let at = 0; at < text.length; at += 65536) terminal.write(text.slice(at, at + 65536));
    };`;
  const [{ text: script }] = buildSync({
    stdin: { contents, resolveDir: consoleFolder },
    bundle: true,
    minify: true,
    write: false,
  }).outputFiles;
  const style = readFileSync(join(consoleFolder, 'node_modules/@xterm/xterm/css/xterm.css'), 'utf8');
  const look = `${style} .cm-editor { height: 600px }`;
  const server = createServer(({ url }, response) => {
    response.setHeader('Content-Type', url === '/' ? 'text/html' : 'text/plain');
    response.end(url === '/' ? `<!doctype html><style>${look}</style><body><script>${script}</script>` : files[url.slice(1)]);
  });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  const page = await context.newPage();
  await page.goto(`http://127.0.0.1:${server.address().port}/`);
  const close = () => Promise.all([page.close(), new Promise((done) => server.close(done))]);
  return { page, close };
}

/** The share of frames that come late while somebody only looks. */
const lateFrames = (page, seconds) =>
  page.evaluate(async (seconds) => {
    const times = [];
    for (let last = performance.now(), end = last + seconds * 1000; last < end;) {
      const now = await new Promise(requestAnimationFrame);
      times.push(now - last);
      last = now;
    }
    // Late is what misses the next picture of a usual screen.
    return (100 * times.slice(1).filter((time) => time > 25).length) / (times.length - 1);
  }, seconds);

/** Writes a conversation down. `messageOf` makes its entries, from the first on. */
function writeSession({ agent, project }, id, count, messageOf) {
  const start = Date.UTC(2026, 0, 1);
  const lines = [{ type: 'session', version: 3, id, timestamp: new Date(start).toISOString(), cwd: project }];
  const backend = { customType: 'corvid:agent-backend', data: { backend: 'quick', label: 'Quick' } };
  lines.push({ type: 'custom', id: 'backend', parentId: null, timestamp: new Date(start).toISOString(), ...backend });
  for (let i = 0; i < count; i++) {
    const timestamp = start + i * 1000;
    lines.push({
      type: 'message',
      id: `e${i}`,
      parentId: i ? `e${i - 1}` : 'backend',
      timestamp: new Date(timestamp).toISOString(),
      message: { ...messageOf(i), timestamp },
    });
  }
  const folder = join(agent, 'sessions', `--${project.slice(1).replaceAll('/', '-')}--`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    join(folder, `2026-01-01T00-00-00-000Z_${id}.jsonl`),
    lines.map((line) => JSON.stringify(line) + '\n').join(''),
  );
}

const asks = (text) => ({ role: 'user', content: [{ type: 'text', text }] });
const replies = (content, stopReason) => ({
  role: 'assistant',
  content,
  provider: 'scripted',
  model: 'a-model',
  api: 'anthropic-messages',
  usage: {
    input: 100,
    output: 50,
    cacheRead: 0,
    cacheWrite: 0,
    totalTokens: 150,
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
  },
  stopReason,
});
const returns = (toolCallId, text) => ({
  role: 'toolResult',
  toolCallId,
  toolName: 'read',
  content: [{ type: 'text', text }],
  isError: false,
});

/** A conversation as agents have them: each question takes thinking, a tool, its result and an answer with code. */
function writeLongSession(places) {
  const code = Array.from({ length: 20 }, (_, line) => `  if (reading[${line}] > limit) return warn(${line});`).join(
    '\n',
  );
  const turn = [
    (i) => asks(`Question ${i}: why does the station warn so often?`),
    (i) =>
      replies(
        [
          { type: 'thinking', thinking: 'The limit may be too low. '.repeat(30), thinkingSignature: 's' },
          { type: 'text', text: 'Let me look at the readings.' },
          { type: 'toolCall', id: `call-${i}`, name: 'read', arguments: { path: `src/station/readings-${i}.ts` } },
        ],
        'toolUse',
      ),
    (i) => returns(`call-${i - 1}`, code.repeat(3)),
    (i) =>
      replies(
        [
          {
            type: 'text',
            text: `The **limit** in entry ${i} is too low:\n\n- it was made for \`summer\`\n- nobody changed it\n\n\`\`\`ts\nfunction check(reading) {\n${code}\n}\n\`\`\`\n\nShall I raise it?`,
          },
        ],
        'stop',
      ),
  ];
  writeSession(places, session, entries, (i) => turn[i % 4](i));
}

/** Three runs of 500 steps each. */
function writeSteps(places) {
  writeSession(places, 'steps', 3 * 1002, (i) => {
    const step = i % 1002;
    if (step === 0) return asks(`Run ${i / 1002 + 1} begins`);
    if (step === 1001) return replies([{ type: 'text', text: `Run ${(i + 1) / 1002} is over.` }], 'stop');
    if (step % 2 === 0) return returns(`call-${i - 1}`, 'const reading = await sensor.read();\n'.repeat(10));
    const call = { type: 'toolCall', id: `call-${i}`, name: 'bash', arguments: { command: `cat readings-${i}.ts` } };
    return replies([call], 'toolUse');
  });
}

const line = (number) => `export const reading${number} = await sensor.read(${number}); // in degrees\n`;
const lines = (size) => Array.from({ length: Math.ceil(size / line(0).length) }, (_, number) => line(number)).join('');
const files = {
  'large.ts': `const theFirstLine = 1;\n${lines(1e6)}`,
  'small.ts': line(0),
  'output.txt': lines(1e7),
};

const bench = await openWorkbench({
  prepare: (places) => {
    writeLongSession(places);
    writeSteps(places);
    for (const [name, text] of Object.entries(files)) writeFileSync(join(places.project, name), text);
  },
});
const { page } = bench;

try {
  let loaded = 0;
  const devtools = await page.context().newCDPSession(page);
  await devtools.send('Network.enable');
  await devtools.send('Performance.enable');
  const scripts = new Set();
  devtools.on('Network.responseReceived', ({ requestId, type }) => type === 'Script' && scripts.add(requestId));
  devtools.on('Network.loadingFinished', ({ requestId, encodedDataLength }) => {
    if (scripts.has(requestId)) loaded += encodedDataLength;
  });
  await page.goto(bench.url);
  const link = page.getByRole('link', { name: 'Question 0' });
  await link.waitFor();
  await devtools.send('Network.disable'); // it would be told all that the terminal prints
  tell('console-load', 'compressed script until the first page stands', loaded / 1000, 'kB', 90);

  // From here on files and a terminal stand beside the conversation. Their scripts come once.
  await page.goto(`${bench.url}sessions/${session}?pane=files&drawer=terminal`);
  const terminal = page.getByRole('region', { name: 'Terminal' });
  const shell = terminal.getByRole('textbox');
  await shell.waitFor({ state: 'attached' });
  await page.goto(bench.url);

  const opened = await link.evaluate(
    async (element, last) => {
      const start = performance.now();
      element.click();
      while (!document.querySelector('[role=log]')?.textContent.includes(last))
        await new Promise(requestAnimationFrame);
      return performance.now() - start;
    },
    `in entry ${entries - 1} is`,
  );
  tell('console-open', `a conversation of ${entries} entries until its end shows`, opened, 'ms', 400);
  const ran = await untilShown(page, 'Run 3 is over.', () =>
    page.getByRole('link', { name: 'Run 1 begins' }).evaluate((element) => element.click()),
  );
  tell('console-steps', 'a conversation of 1,500 steps in three runs until its end shows', ran, 'ms', 300);
  await link.click();
  await page.getByText(`in entry ${entries - 1} is`).waitFor();

  const frames = await scrollUp(page.locator('[role=log]').locator('..'));
  const plain = await page.context().browser().newPage();
  await plain.setContent(`<div style="height:700px;overflow:auto">${'<p>A plain line</p>'.repeat(5000)}</div>`);
  await plain.locator('div').evaluate((element) => (element.scrollTop = element.scrollHeight));
  const peer = { name: 'a page of plain text', figure: most(await scrollUp(plain.locator('div'))) };
  await plain.close();
  tell('console-scroll', 'the longest of 100 frames while it scrolls up', most(frames), 'ms', 16.7, peer);
  const elements = await page.locator('[role=log] *').count();
  tell('console-elements', 'elements of it in the document', elements, 'elements', 3000);

  const bare = await page.context().browser().newPage();
  await bare.setContent('<textarea></textarea>');
  const bareKey = { name: 'in a bare text box', figure: await type(bare.locator('textarea')) };
  await bare.close();
  tell('console-key', 'from a key until its letter is drawn', await type(bench.message), 'ms', 5, bareKey);
  await bench.message.fill('');

  const peers = await openPeer(page.context(), files);
  const alone = async (name, text, work) => ({
    name,
    figure: await untilShown(peers.page, text, () => peers.page.evaluate(work)),
    isTimes: true,
  });
  const editor = await alone('a page with CodeMirror alone', 'theFirstLine', () => void globalThis.edit('large.ts'));
  await page.bringToFront();
  const rowOf = (name) => page.getByRole('region', { name: 'Files' }).getByRole('button', { name });
  await rowOf('small.ts').click();
  await page.getByRole('textbox', { name: /small.ts/ }).waitFor();
  const row = rowOf('large.ts');
  const shown = await untilShown(page, 'theFirstLine', () => row.evaluate((element) => element.click()));
  tell('console-file', 'opening a file of 1 MB', shown, 'ms', 1.5, editor);

  await peers.page.bringToFront();
  const last = files['output.txt'].trimEnd().split('\n').at(-1).slice(0, 40);
  const printer = await alone('xterm.js alone', last, () => void globalThis.print('output.txt'));
  await page.bringToFront();
  await shell.focus();
  await page.keyboard.type('cat output.txt');
  const printed = await untilShown(page, last, () => page.keyboard.press('Enter'));
  tell('console-output', '10 MB of output in the terminal', printed, 'ms', 1.5, printer);
  await peers.close();

  // Prose, lists and code, and at the end one long listing.
  const paragraph = 'The station reads its sensors every minute and keeps what they say. '.repeat(6);
  const block = `${paragraph}\n\n- first\n- second\n\n\`\`\`ts\n${'const reading = await sensor.read();\n'.repeat(20)}\`\`\`\n\n`;
  const prose = block.repeat(Math.ceil(100_000 / block.length));
  const listing = '```ts\n' + 'const reading = await sensor.read();\n'.repeat(2800) + '```\n\nThat is all.';
  const stream = (text, size, pause) => {
    const parts = [];
    for (let at = 0; at < text.length; at += size)
      parts.push({ [at ? 'more' : 'say']: text.slice(at, at + size), piece: 50 }, { pause });
    return bench.ask('/script', { parts });
  };
  const growing = page.locator('[aria-busy=true]');
  await bench.ask('/faults');

  // As quick as the quickest models.
  await stream(prose.slice(0, 45_000), 200, 40);
  await bench.say('Explain it');
  await growing.waitFor();
  await shell.focus();
  await page.keyboard.type('yes\n');
  await page.waitForTimeout(1000);
  tell('console-frames', 'late frames while a reply streams in and `yes` runs', await lateFrames(page, 6), '%', 2);
  await page.keyboard.press('Control+c');
  await growing.waitFor({ state: 'detached' });

  await stream(prose + listing, 500, 25);
  const parts = ['ScriptDuration', 'LayoutDuration', 'RecalcStyleDuration'];
  const work = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics');
    return metrics.filter(({ name }) => parts.includes(name)).reduce((sum, { value }) => sum + value * 1000, 0);
  };
  await bench.say('Explain everything');
  await growing.waitFor();
  const steps = [];
  for (let last = await work(); await growing.count();) {
    await page.waitForTimeout(500);
    const now = await work();
    steps.push(now - last);
    last = now;
  }
  const mean = (list) => list.reduce((sum, step) => sum + step, 0) / list.length;
  const quarter = Math.floor(steps.length / 4);
  const early = { name: 'in the one before', figure: mean(steps.slice(-2 * quarter, -quarter)) };
  tell(
    'console-reply',
    'work for each half second in the last quarter of a reply of 200 kB',
    mean(steps.slice(-quarter)),
    'ms',
    100,
    early,
  );
} finally {
  await bench.close();
}
