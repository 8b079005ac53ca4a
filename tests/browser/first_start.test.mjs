// From a program that nobody has used yet to its first answer, and past its password.
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { test } from 'node:test';
import { becomes, hold, openWorkbench } from './workbench.mjs';

test("a newcomer connects a server of one's own, makes a folder and gets an answer that used a tool", async (t) => {
  const bench = await openWorkbench({ isNew: true });
  t.after(bench.close);
  const { page, ask, see, press, say } = bench;
  await page.goto(bench.url);
  await see('Connect a model to begin.');
  await press('A server of your own');
  await page.getByLabel('Address').fill(bench.modelUrl + '/v1');
  await press('Find models');
  await page.getByRole('checkbox', { name: 'b-model' }).click();
  await press('Test and use');

  await press('Browse');
  await press('project');
  await see('No folders in here.');
  await page.getByRole('textbox', { name: 'New folder' }).fill('errands');
  await press('Create');
  await see('project/errands');
  await press('Use this folder');
  writeFileSync(join(bench.project, 'errands/list.txt'), 'milk\n');
  await ask('/script', [
    { parts: [{ call: 'read', arguments: { path: 'list.txt' } }] },
    { parts: [{ say: 'Nothing but milk.' }] },
  ]);
  await say('What shall I buy?');
  await see('Nothing but milk.');
  await page.getByRole('group', { name: 'read' }).getByText('list.txt').waitFor();
  assert.match(JSON.stringify((await bench.requests()).at(-1).body.messages), /milk/);
  assert.deepEqual(bench.faults, []);
});

test('a newcomer adds a key, which is used and never shown again', async (t) => {
  const prepare = ({ keep, service }) => keep('models.json', { providers: { anthropic: service } });
  const bench = await openWorkbench({ isNew: true, prepare });
  t.after(bench.close);
  const { page, see, press } = bench;
  const key = 'a-key-that-nobody-else-may-read';

  await page.goto(bench.url);
  await page.getByLabel('API key').fill(key);
  await press('Save');
  await bench.chooseModel('a-model');
  await page.getByLabel('Folder').fill(bench.project);
  await bench.say('Hello', 'Good morning.');
  assert.equal((await bench.requests()).at(-1).headers['x-api-key'], key);

  await page.goto(bench.url + 'settings/models');
  await see('With a key');
  const shown = await page.locator('input').evaluateAll((inputs) => inputs.map((input) => input.value).join());
  assert(!((await page.content()) + shown).includes(key));
  assert.deepEqual(bench.faults, []);
});

test('a newcomer signs in with an account, though the page was gone meanwhile', async (t) => {
  const provider = createServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url, 'http://provider');
    const tokens = { access_token: 'a-token', refresh_token: 'r', expires_in: 3600 };
    const answer = pathname === '/release' ? { version: '99' } : tokens;
    response.end(pathname === '/oauth/authorize' ? searchParams.get('state') : JSON.stringify(answer));
  });
  await once(provider.listen(0, '127.0.0.1'), 'listening');
  t.after(() => provider.close());
  const url = `http://127.0.0.1:${provider.address().port}`;
  const bench = await openWorkbench({
    isNew: true,
    prepare: ({ keep, service }) => {
      keep('models.json', { providers: { anthropic: service } });
      keep('settings.json', { enabledModels: ['openai/gpt-5'] }); // of an earlier time: the new ones are wanted too
    },
    environment: {
      CORVID_ANTHROPIC_CLIENT_ID: 'us',
      CORVID_ANTHROPIC_LOGIN_URL: url,
      CORVID_ANTHROPIC_CONSOLE_URL: url,
      CORVID_UPDATE_URL: url + '/release',
    },
  });
  t.after(bench.close);
  const { page, press } = bench;

  await page.goto(bench.url);
  await press('An account');
  await bench.see('Signing in needs the variable CORVID_GITHUB_CLIENT_ID.');
  const [opened] = await Promise.all([
    page.context().waitForEvent('page'),
    page.getByRole('button', { name: 'Sign in' }).first().click(),
  ]);
  await opened.waitForLoadState();
  const state = await opened.locator('body').innerText();
  await page.reload();
  await page.getByRole('textbox', { name: 'Code' }).fill(`a-code#${state}`);
  await press('Send');
  await bench.chooseModel('a-model');
  await page.getByLabel('Folder').fill(bench.project);
  await bench.say('Hello', 'Good morning.');
  assert.equal((await bench.requests()).at(-1).headers.authorization, 'Bearer a-token');

  await bench.see('corvid 99 is available.');
  await press('Not now');
  await Promise.all([page.waitForResponse(/app-update/), page.reload()]);
  await bench.see('Good morning.');
  await becomes(() => page.getByText('corvid 99 is available.').count(), 0);

  await bench.ask('/script', { status: 401, body: 'Who are you?' });
  await bench.say('And now?');
  await bench.see('Your login to Anthropic has run out.');
  await Promise.all([page.context().waitForEvent('page'), page.getByRole('link', { name: 'Sign in again' }).click()]);
  await page.getByRole('textbox', { name: 'Code' }).waitFor();

  await page.goto(bench.url + 'settings/models');
  await bench.see('Signed in');
  await becomes(() => page.getByRole('button', { name: 'Remove the key' }).count(), 0); // an account has none
  assert.deepEqual(bench.faults, []);
});

test('only models that answer are offered, and the next session begins with the one chosen last', async (t) => {
  const login = { type: 'oauth', access: 'a-token', refresh: 'r', expires: 9e15 };
  const prepare = ({ keep, service }) => {
    keep('auth.json', { openai: login });
    const models = ['a-model', 'b-model'].map((id) => ({ id, reasoning: true }));
    keep('models.json', { providers: { scripted: { ...service, apiKey: 'a-key', models } } });
    keep('settings.json', { enabledModels: ['*', 'scripted/b-model:high'] });
  };
  const bench = await openWorkbench({ isNew: true, prepare });
  t.after(bench.close);
  const { page, see, press } = bench;
  await page.goto(bench.url + 'settings/models');
  await see('A ChatGPT login works with the external engine.');
  await page.goto(bench.url);
  await press('Model: a-model');
  await becomes(() => page.getByRole('option').allInnerTexts(), ['a-model', 'b-model']);
  await page.keyboard.press('Escape');
  await bench.chooseModel('b-model');

  await page.goto('about:blank');
  await bench.answer('Good morning.');
  const letGo = await hold(page, /api\/models(\?|$)/);
  await bench.begin('Hello'); // who is quick doesn't wait for the list
  letGo();
  await see('Good morning.');
  assert.equal((await bench.requests()).at(-1).body.model, 'b-model');
  await becomes(() => page.getByRole('combobox', { name: 'Thinking' }).inputValue(), 'high');
  assert.deepEqual(bench.faults, []);
});

test('a password opens the page that was asked for, and again after a restart', async (t) => {
  const bench = await openWorkbench({ environment: { NIMBO_WEB_PASSWORD: 'open sesame' } });
  t.after(bench.close);
  const { page, see, press } = bench;

  await page.goto(bench.url + 'settings');
  await page.getByLabel('Password').fill('open barley');
  await press('Log in');
  await see('Invalid password');
  await becomes(() => page.getByLabel('Password').inputValue(), 'open barley');
  // The server lets a while pass after a wrong one: the page waits, and the person doesn't press again. On a slow
  // machine that is over by now.
  const refusal = { status: 429, headers: { 'retry-after': '1' }, json: { error: 'Too many attempts' } };
  await page.route('**/api/web-auth', (route) => route.fulfill(refusal), { times: 1 });
  await page.getByLabel('Password').fill('open sesame');
  // The page itself notes it: on a busy machine it is gone before anybody looks.
  const isToldToWait = page.evaluate(
    () =>
      new Promise((resolve) => {
        const look = () => document.body.innerText.includes('One moment…') && resolve();
        new MutationObserver(look).observe(document.body, { childList: true, subtree: true });
      }),
  );
  await press('Log in');
  await isToldToWait;
  await page.getByRole('heading', { name: 'Password' }).waitFor();

  await page.evaluate((folder) => localStorage.setItem('corvid-folder', folder), bench.project);
  await page.evaluate(() => (window.isOpenStill = true));
  await bench.stop();
  await bench.restart();
  const opened = page.waitForEvent('popup');
  await page.getByRole('alert').getByRole('link', { name: 'Log in' }).click();
  const login = await opened;
  await login.getByLabel('Password').fill('open sesame');
  await login.getByRole('button', { name: 'Log in' }).click();
  await page.getByRole('alert').waitFor({ state: 'detached' });
  await login.close();
  assert.ok(await page.evaluate(() => window.isOpenStill), 'what was begun in the page is gone');
  // The folder that was worked in last has no conversation by which the new server would know it.
  await page.getByRole('link', { name: 'Servers and skills' }).click();
  await see('No skills yet.');
  await page.getByRole('link', { name: 'Appearance' }).click();
  await page.getByRole('heading', { name: 'Password' }).waitFor();

  // By a link on a page of another site, in a browser that has the console's service worker.
  await page.evaluate(() => navigator.serviceWorker.ready.then(() => true));
  await page.goto('about:blank');
  await page.setContent(`<a href="${bench.url}settings/appearance">there</a>`);
  await page.getByRole('link').click();
  await page.getByRole('heading', { name: 'Password' }).waitFor();
  await page.context().setOffline(true);
  await page.reload();
  await see("corvid can't be reached");
  await page.context().setOffline(false);
  await press('Log out');
  await page.getByLabel('Password').waitFor();
  assert.deepEqual(bench.faults, []);
});

test('what a proxy before the server refuses is told in a sentence', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, press } = bench;
  await page.addInitScript(() => {
    window.WebSocket = class extends WebSocket {
      constructor() {
        super('/api/elsewhere');
      }
    };
  });
  await page.route('**/api/agent/new', (route) =>
    route.fulfill({ status: 413, contentType: 'text/html', body: '<h1>Request Entity Too Large</h1>' }),
  );
  await bench.begin('Hello');
  await see('The server before corvid refused this (413)');
  await page.unroute('**/api/agent/new');
  await press('Send');
  await see('A proxy before corvid lets no WebSocket through.');
  assert.deepEqual(bench.faults, []);
});
