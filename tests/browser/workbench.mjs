// The real program with a scripted model, and a browser that shows its console.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { connect, createServer } from 'node:net';
import { availableParallelism, loadavg, tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { isDeepStrictEqual } from 'node:util';

const root = fileURLToPath(new URL('../..', import.meta.url));
const { chromium } = createRequire(join(root, 'console/package.json'))('playwright-core');

/** What takes so long stands still. Where others wait for each core as well, all takes as many times longer. */
const patience = () => 30_000 * Math.max(1, loadavg()[0] / availableParallelism());

// A test that waits for ever would hold up all others. Whatever ends it, its programs end with it.
const longest = setTimeout(() => {
  console.error('This test stands still.');
  process.exit(1);
}, 10 * 60_000).unref();
const programs = [];
process.on('exit', () => programs.forEach((child) => child.kill()));

export const programPath = (name) => join(root, process.env.CORVID_BUILD ?? 'build/dev', 'bin', name);

/** Waits until what is read is as expected: the page may still be drawing it. */
export async function becomes(read, expected, message) {
  const end = Date.now() + patience();
  let value = await read();
  for (; !isDeepStrictEqual(value, expected) && Date.now() < end; value = await read())
    await new Promise((resolve) => setTimeout(resolve, 50));
  assert.deepEqual(value, expected, message);
}

/** Holds the answers to some requests back until they are let go, and then waits for those. */
export async function hold(page, url, isMeant = () => true) {
  let letGo;
  const gate = new Promise((resolve) => (letGo = resolve));
  const passing = [];
  const pass = async (route) => {
    const response = await route.fetch().catch(() => null);
    await gate;
    // The server, or who has asked, may be gone by now.
    await (response ? route.fulfill({ response }) : route.abort()).catch(() => {});
  };
  await page.route(url, (route) => {
    if (!isMeant(route.request())) return route.fallback();
    passing.push(pass(route));
  });
  return async () => {
    letGo();
    await Promise.all(passing);
  };
}

/** Holds the first such request back, or its answer, until `release` is called. */
export async function holdFirst(page, method, path, { answer = false } = {}) {
  let release;
  let arrive;
  const released = new Promise((resolve) => (release = resolve));
  const arrived = new Promise((resolve) => (arrive = resolve));
  let isFirst = true;
  await page.route(path, async (route) => {
    if (!isFirst || route.request().method() !== method) return route.fallback();
    isFirst = false;
    const response = answer ? await route.fetch() : undefined;
    arrive();
    await released;
    await (response ? route.fulfill({ response }) : route.continue());
  });
  return { arrived, release };
}

/** Starts one of our programs and returns what it says where a line matches. */
async function start(program, options, pattern, home, environment) {
  const child = spawn(programPath(program), options, {
    env: { PATH: process.env.PATH, HOME: home, LANG: 'C.UTF-8', ...environment },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  programs.push(child);
  const gone = once(child, 'exit');
  const stop = async (signal = 'SIGTERM') => {
    child.kill(signal);
    await gone;
  };
  const said = await new Promise((resolve, reject) => {
    for (const output of [child.stdout, child.stderr])
      createInterface(output).on('line', (line) => pattern.test(line) && resolve(pattern.exec(line)[1]));
    child.on('error', reject);
    child.on('exit', (code) => reject(new Error(`${program} ended with ${code}`)));
  });
  return { said, stop };
}

/** An address that leads to another one, over a line on which each answer takes so many milliseconds. */
async function slowLineTo(address, latency) {
  const [host, port] = address.split(':');
  const carry = (from, to) => {
    const later = (action) => setTimeout(action, latency / 2);
    from.on('data', (bytes) => later(() => to.write(bytes)));
    from.on('close', () => later(() => to.destroy()));
    from.on('error', () => {}); // "close" follows
  };
  const line = createServer((near) => {
    const far = connect(port, host);
    carry(near, far);
    carry(far, near);
  });
  await once(line.listen(0, host).unref(), 'listening');
  return `${host}:${line.address().port}`;
}

function findChromium() {
  const found = process.env.PATH.split(delimiter)
    .map((path) => join(path, 'chromium'))
    .find(existsSync);
  assert(found, 'chromium is not installed');
  return found;
}

/** A session as other programs write them. */
export function writeSession({ agent, project }, id, messages) {
  const header = { type: 'session', id, timestamp: '2025-03-04T10:20:30.456Z', cwd: project };
  const entries = messages.map((message, i) => ({ type: 'message', id: `${i}`, parentId: `${i - 1}`, message }));
  const lines = [header, ...entries].map((line) => JSON.stringify(line) + '\n');
  mkdirSync(join(agent, 'sessions/theirs'), { recursive: true });
  writeFileSync(join(agent, `sessions/theirs/${id}.jsonl`), lines.join(''));
}

/**
 * `prepare` may fill the agent directory first, which has a model to work with unless `isNew` is set; `options` and
 * `environment` are corvid's, and `device` is the browser's. Call `close` at the end. `faults` are the errors that no
 * script of the page has caught, and what its policy has forbidden.
 */
export async function openWorkbench(options) {
  longest.refresh(); // each test opens one
  const ends = [];
  const close = async () => {
    while (ends.length) await ends.pop()();
  };
  try {
    return { ...(await begin(ends, options)), close };
  } catch (error) {
    await close();
    throw error;
  }
}

/** Adds to `ends` what undoes each step. */
async function begin(ends, { isNew = false, prepare, options = [], environment, device } = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'corvid-browser-'));
  ends.push(() => rmSync(folder, { recursive: true }));
  const project = join(folder, 'project');
  const agent = join(folder, 'agent');
  mkdirSync(project);
  mkdirSync(agent);
  const model = await start('model-server', [], /^(http.*)$/, folder);
  ends.push(model.stop);
  const ask = (path, body) => fetch(model.said + path, { method: 'POST', body: JSON.stringify(body) });
  const service = { baseUrl: model.said, api: 'anthropic-messages', models: [{ id: 'a-model' }, { id: 'b-model' }] };
  const keep = (name, content) => writeFileSync(join(agent, name), JSON.stringify(content));
  if (!isNew) {
    keep('models.json', { providers: { scripted: { ...service, apiKey: 'a-key' } } });
    keep('settings.json', { defaultProvider: 'scripted', defaultModel: 'a-model' });
  }
  prepare?.({ agent, project, service, keep });

  // Changes of the console can be tried without building the program.
  const console = process.env.CORVID_UI ? ['--ui-dir', process.env.CORVID_UI] : [];
  const startCorvid = (port) =>
    start('corvid', ['--agent-dir', agent, '--port', port, ...console, ...options], /listening addr=(\S+)/, folder, environment);
  let corvid = await startCorvid('0');
  ends.push(() => corvid.stop());
  const port = corvid.said.split(':').at(-1);
  const latency = process.env.CORVID_LATENCY;
  const address = latency ? await slowLineTo(corvid.said, latency) : corvid.said;
  const browser = await chromium.launch({ executablePath: findChromium(), timeout: patience() });
  ends.push(() => browser.close());
  const page = await (await browser.newContext({ locale: 'en', ...device })).newPage();
  page.context().setDefaultTimeout(patience());
  ends.push(() => page.unrouteAll({ behavior: 'ignoreErrors' })); // answers that a test holds back may still be on their way
  const faults = [];
  page.on('pageerror', (error) => faults.push(error.message));
  page.on('console', (message) => /Security Policy/.test(message.text()) && faults.push(message.text()));

  const message = page.getByRole('textbox', { name: 'Message' });
  const press = (name) => page.getByRole('button', { name, exact: true }).click();
  const see = (text) => page.getByText(text).first().waitFor();
  const answer = (text) => ask('/script', { parts: [{ say: text }] });
  const say = async (text, reply) => {
    if (reply) await answer(reply);
    await message.fill(text);
    await message.press('Enter');
    if (reply) await see(reply);
  };

  return {
    page,
    project,
    faults,
    ask,
    /** What the model says next. */
    answer,
    /** What the model has been asked so far. */
    requests: async () => (await fetch(model.said + '/requests')).json(),
    url: `http://${address}/`,
    modelUrl: model.said,
    see,
    press,
    /** With a reply, the model gives it, and it is waited for. */
    say,
    message,
    chooseModel: async (name) => {
      await page.getByRole('button', { name: 'Model:' }).click();
      await page.getByRole('combobox', { name: 'Model' }).fill(name);
      await page.keyboard.press('Enter');
    },
    /** The same with the first prompt of a new session. */
    begin: async (text, reply) => {
      await page.goto(`http://${address}/`);
      await page.getByLabel('Folder').fill(project);
      await say(text, reply);
    },
    stop: (signal) => corvid.stop(signal),
    restart: async () => {
      const end = Date.now() + patience();
      // A program of another test may have got the port meanwhile, for as long as it runs.
      for (let taken = true; taken; )
        await startCorvid(port).then(
          (started) => ((corvid = started), (taken = false)),
          async (error) => {
            if (Date.now() > end) throw error;
            await new Promise((resolve) => setTimeout(resolve, 200));
          },
        );
    },
  };
}
