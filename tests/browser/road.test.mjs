// A person's way through the console, in a real browser, against the real program and a scripted model.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import { after, test } from 'node:test';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('../..', import.meta.url));
const { chromium } = createRequire(join(root, 'console/package.json'))('playwright-core');
const folder = mkdtempSync(join(tmpdir(), 'corvid-browser-'));
const project = join(folder, 'project');
const patience = 30_000;
const endings = [];
after(async () => {
  for (const end of endings.reverse()) await end();
  rmSync(folder, { recursive: true });
});

/** Starts one of our programs and returns what it says where a line matches. */
async function start(program, options, pattern) {
  const child = spawn(join(root, 'build/dev/bin', program), options, {
    env: { PATH: process.env.PATH, HOME: folder, LANG: 'C.UTF-8' },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const gone = once(child, 'exit');
  const stop = async () => {
    child.kill('SIGTERM');
    await gone;
  };
  endings.push(stop);
  const said = await new Promise((resolve, reject) => {
    for (const output of [child.stdout, child.stderr])
      createInterface(output).on('line', (line) => pattern.test(line) && resolve(pattern.exec(line)[1]));
    child.on('error', reject);
    child.on('exit', (code) => reject(new Error(`${program} ended with ${code}`)));
  });
  return { said, stop };
}

function findChromium() {
  const found = process.env.PATH.split(delimiter).map((path) => join(path, 'chromium')).find(existsSync);
  assert(found, 'chromium is not installed');
  return found;
}

test('a folder, a prompt, a tool, a stop, a restart and a reload', async () => {
  mkdirSync(project);
  const agent = join(folder, 'agent');
  mkdirSync(agent);
  const model = (await start('model-server', [], /^(http.*)$/)).said;
  const ask = (path, body) => fetch(model + path, { method: 'POST', body: JSON.stringify(body) });
  const provider = { baseUrl: model, api: 'anthropic-messages', apiKey: 'a-key', models: [{ id: 'a-model' }] };
  writeFileSync(join(agent, 'models.json'), JSON.stringify({ providers: { scripted: provider } }));
  writeFileSync(
    join(agent, 'settings.json'),
    JSON.stringify({ defaultProvider: 'scripted', defaultModel: 'a-model' }),
  );
  const options = ['--agent-dir', agent, '--port'];
  const corvid = await start('corvid', [...options, '0'], /listening addr=(\S+)/);

  const browser = await chromium.launch({ executablePath: findChromium() });
  endings.push(() => browser.close());
  const page = await browser.newPage({ locale: 'en' });
  page.setDefaultTimeout(patience);
  const faults = [];
  page.on('pageerror', (error) => faults.push(error.message));
  const see = (text) => page.getByText(text).first().waitFor();
  const say = async (text) => {
    await page.getByLabel('Message').fill(text);
    await page.getByLabel('Message').press('Enter');
  };

  await page.goto(`http://${corvid.said}/`);
  await page.getByLabel('Folder').fill(project);
  const live = '<img src=x onerror="throw Error(1)">';
  await ask('/script', [
    { parts: [{ say: `A **note** with this text in it: ${live}, and more` }, { wait: 'half' }, { more: ' follows.' },
              { call: 'write', arguments: { path: 'note.txt', content: 'first\nsecond\n' } }] },
    { parts: [{ say: 'It is written.' }] },
  ]);
  await say(`Write a note ${live}`);
  // Text shows while it streams, and as text. Only a long piece leaves before the next one comes.
  await page.getByLabel('Agent').locator('strong', { hasText: 'note' }).waitFor();
  await page.getByLabel('Agent').getByText(live).waitFor();
  await ask('/open/half');
  await see('+second');
  await see('It is written.');
  assert.equal(readFileSync(join(project, 'note.txt'), 'utf8'), 'first\nsecond\n');
  assert.equal(await page.locator('img').count(), 0);

  await ask('/script', { parts: [{ say: 'This takes long. '.repeat(9) }, { silence: true }] });
  await say('Go on');
  await see('This takes long');
  await page.keyboard.press('Escape');
  await see('Stopped.');

  await corvid.stop();
  await see('The connection to corvid is lost.');
  await start('corvid', [...options, corvid.said.split(':').at(-1)], /listening addr=(\S+)/);
  await page.getByText('The connection to corvid is lost.').waitFor({ state: 'detached' });
  await ask('/script', { parts: [{ say: 'Here I am.' }] });
  await say('Are you back?');
  await see('Here I am.');

  await page.reload();
  await see('It is written.');
  await see('Here I am.');
  assert.deepEqual(faults, []);
});
