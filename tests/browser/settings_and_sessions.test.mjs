// Settings, the list of sessions and the choice of a folder: under slow answers, refusals and the keyboard alone.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { becomes, holdFirst, openWorkbench, writeSession } from './workbench.mjs';

/** From a conversation to the settings of what gives agents more abilities. */
async function talkAndOpenServers({ page, begin }) {
  await begin('Hello', 'Good morning.');
  await page.getByRole('link', { name: 'Settings', exact: true }).click();
  await page.getByRole('link', { name: 'Servers and skills' }).click();
}

const focused = (page) => page.evaluate(() => document.querySelector(':focus')?.textContent.trim() ?? 'nothing');

test('settings show what is stored, and keep what is typed beside them', async (t) => {
  let agent;
  const bench = await openWorkbench({ prepare: (made) => (agent = made.agent) });
  t.after(bench.close);
  const { page, see, press } = bench;
  const servers = () => JSON.parse(readFileSync(join(agent, 'models.json'), 'utf8')).providers;
  const open = (name) => page.getByRole('link', { name, exact: true }).click();
  await page.goto(bench.url + 'settings');

  await open('Models');
  const level = page.getByLabel('Thinking level');
  const before = await level.inputValue();
  await page.route('**/api/models/default', (route) => route.fulfill({ status: 500, json: { error: 'No room' } }));
  await level.selectOption('max');
  await see('No room');
  await becomes(() => level.inputValue(), before);

  await open('Agent');
  const held = await holdFirst(page, 'PUT', '**/api/tools/settings');
  await page.getByRole('checkbox', { name: 'read' }).click();
  await held.arrived;
  await page.getByRole('checkbox', { name: 'bash' }).click();
  const areOff = async () => {
    for (const name of ['read', 'bash']) await page.getByRole('checkbox', { name, checked: false }).waitFor();
  };
  await areOff();
  held.release();
  await areOff();
  const most = page.getByLabel('Running at once, at most');
  await most.fill('7');
  const [stored] = await Promise.all([page.waitForResponse('**/api/subagents/settings'), most.press('Enter')]);
  assert.equal((await stored.json()).maxConcurrent, 7);

  await open('Models');
  await page.locator('summary', { hasText: 'scripted' }).click();
  for (const told of ['2 of 2', 'No new models from scripted.']) {
    await press('Look for new models');
    await see(told);
  }
  await press('Add a server');
  await page.getByLabel('Name', { exact: true }).fill('scripted');
  await page.getByLabel('Address').fill(bench.modelUrl.replace('http://', '') + '/v1');
  await press('Add a key');
  await page.getByLabel('API key', { exact: true }).fill('a-new-key');
  await page.getByLabel('API key', { exact: true }).press('Enter');
  await see('With a key');
  assert.equal(await focused(page), 'Add a key');
  await becomes(() => page.getByLabel('Name', { exact: true }).inputValue(), 'scripted');
  await press('Find models');
  await press('Test and use');
  await see('The name scripted is taken.');
  assert.equal(servers().scripted.apiKey, 'a-key');
  await page.getByLabel('Name', { exact: true }).fill('second');
  await press('Test and use');
  await page.getByLabel('Name', { exact: true }).waitFor({ state: 'detached' });
  assert.deepEqual(Object.keys(servers()), ['scripted', 'second']);
  assert.deepEqual(bench.faults, []);
});

test('what a project has of its own is used once somebody wants it', async (t) => {
  let agent;
  const bench = await openWorkbench({ prepare: (made) => (agent = made.agent) });
  t.after(bench.close);
  const { page, see, press } = bench;
  await talkAndOpenServers(bench);
  await press('Add an MCP server');
  await page.waitForFunction(() => document.activeElement.matches('textarea'));
  await page.getByRole('textbox', { name: 'Its command' }).fill('no-such-birds --api-key a-secret');
  await page.getByRole('checkbox', { name: 'Only in project' }).first().click();
  await press('Add');
  for (const list of ['#mcpServers', '#skills', '#packages'])
    await page.locator(list).getByRole('checkbox', { name: 'project and all folders below it', checked: false }).waitFor();
  await see('What it has of its own waits for this');
  await page.getByRole('link', { name: 'Back to the sessions' }).click();
  await see('This starts: no-such-birds');
  await press('Use them');
  await page.getByRole('button', { name: 'Use them' }).waitFor({ state: 'detached' });
  assert.deepEqual(JSON.parse(readFileSync(join(agent, 'trust.json'), 'utf8')), { [bench.project]: true });
  assert.deepEqual(bench.faults, []);
});

test('the settings of a project stay with it, and a form with whoever types on', async (t) => {
  const prepare = ({ agent, project }) => {
    for (const name of ['theirs', 'ours']) {
      mkdirSync(join(project, name));
      writeSession({ agent, project: join(project, name) }, name, [{ role: 'user', content: `In ${name}` }]);
    }
  };
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, see, press } = bench;
  await page.goto(bench.url + 'sessions/theirs');
  await page.getByRole('article').getByText('In theirs').waitFor();
  await page.getByRole('heading', { name: 'ours' }).hover();
  await page.getByRole('link', { name: 'Settings of ours' }).click();
  await page.getByRole('link', { name: 'Servers and skills' }).click();
  await press('Add an MCP server');
  const entry = page.getByRole('textbox', { name: 'Its command' });
  await entry.fill('first-birds');
  await page.getByRole('checkbox', { name: 'Only in ours' }).first().check();
  const held = await holdFirst(page, 'POST', '**/api/mcp*', { answer: true });
  await press('Add');
  await held.arrived;
  await entry.fill('second-birds');
  held.release();
  await page.getByRole('checkbox', { name: 'first-birds' }).waitFor();
  assert.equal(await entry.inputValue(), 'second-birds');
  await entry.fill('first-birds --loud');
  await press('Add');
  await page.getByRole('checkbox', { name: 'first-birds-2' }).waitFor();

  // What is opened while nobody answers shows once somebody does.
  await bench.stop();
  await page.getByRole('link', { name: 'Agent', exact: true }).click();
  await see('The connection to corvid is lost.');
  await bench.restart();
  await page.getByRole('checkbox', { name: 'bash' }).waitFor();
  assert.deepEqual(bench.faults, []);
});

test('whoever goes on stays there, and what they began is done', async (t) => {
  const names = ['wren', 'crane'];
  const prepare = (places) => names.forEach((name) => writeSession(places, name, [{ role: 'user', content: name }]));
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, ask, see, press, message } = bench;
  const list = page.getByRole('navigation', { name: 'Sessions' });
  const row = (name) => list.getByRole('listitem').filter({ hasText: name });
  const act = async (name, action) => {
    await row(name).hover();
    await row(name).getByRole('button', { name: 'Actions' }).click();
    await press(action);
  };
  const open = async (name) => {
    await row(name).getByRole('link').click();
    await page.getByRole('article').getByText(name).waitFor();
  };

  await page.goto(bench.url);
  await open('wren');
  await page.getByRole('article').hover();
  let held = await holdFirst(page, 'POST', '**/api/sessions/*/fork');
  await press('New session from here');
  await held.arrived;
  await open('crane');
  await page.keyboard.type('Sing');
  held.release();
  await becomes(() => row('wren').count(), 2);
  assert.match(page.url(), /crane$/);
  assert.equal(await message.inputValue(), 'Sing');

  held = await holdFirst(page, 'POST', '**/api/sessions/ui-state');
  await act('crane', 'Pin');
  await held.arrived;
  // The page looks what others do meanwhile, and leaves the row where it is now.
  const looked = page.waitForResponse(/api\/sessions(\?|$)/);
  await page.request.patch(bench.url + 'api/sessions/wren', { data: { name: 'a wren' } });
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')));
  await (await looked).finished();
  await act('crane', 'Rename');
  await page.getByRole('textbox', { name: 'Rename' }).fill('A tall');
  assert.equal(await list.getByText('Pinned').count(), 1);
  held.release();
  await row('crane').waitFor({ state: 'detached' });
  await page.keyboard.type(' bird');
  await page.keyboard.press('Enter');
  await row('A tall bird').waitFor();

  // "Stop" comes where "Send" was: the second half of a double click isn't meant for it.
  await ask('/script', { parts: [{ say: 'It sings' }, { wait: 'told' }, { say: ' at dawn.' }] });
  await page.getByRole('link', { name: 'New session', exact: true }).click();
  await page.getByLabel('Folder').fill(bench.project);
  await message.fill('Sing');
  await press('Send');
  await see('It sings');
  const { x, y } = await page.getByRole('button', { name: 'Stop' }).boundingBox();
  await page.mouse.move(x + 5, y + 5);
  for (const half of ['down', 'up']) await page.mouse[half]({ clickCount: 2 });
  await ask('/open/told');
  await see('It sings at dawn.');

  // So does whoever works in a terminal beside the talk.
  held = await holdFirst(page, 'POST', '**/api/sessions/*/fork');
  const mine = page.getByRole('article', { name: 'You' });
  await mine.hover();
  await mine.getByRole('button', { name: 'New session from here' }).click();
  await held.arrived;
  await press('Terminal');
  await page.waitForFunction(() => document.activeElement.closest('[data-pane]'));
  const place = page.url();
  const listed = page.waitForResponse(/ui-state/);
  held.release();
  await (await listed).finished();
  await page.evaluate(() => new Promise(requestAnimationFrame));
  assert.equal(page.url(), place);
  assert.deepEqual(bench.faults, []);
});

test('a setting that cannot be shown leaves the others, and comes when it is tried again', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, press } = bench;
  await page.route('**/api/tools/settings', (route) => route.fulfill({ json: {} }));
  await page.goto(bench.url + 'settings/agent');
  await see("This couldn't be shown.");
  await page.getByRole('checkbox', { name: 'Missed prompt caches' }).waitFor();
  await page.unroute('**/api/tools/settings');
  await press('Try again');
  await page.getByRole('checkbox', { name: 'bash' }).waitFor();
});

test('a setting is found by its name in the language of the page, and stays in sight', async (t) => {
  const bench = await openWorkbench({ device: { locale: 'zh-CN' } });
  t.after(bench.close);
  const { page } = bench;
  await page.goto(bench.url);
  await page.getByLabel('文件夹').fill(bench.project);
  await page.getByRole('textbox', { name: '消息' }).fill('好');
  await page.keyboard.press('Enter');
  await page.getByRole('article').first().waitFor();
  await page.keyboard.press('Control+k');
  const box = page.getByRole('combobox', { name: '搜索' });
  await box.fill('模型');
  await page.getByRole('option', { name: /^模型/ }).nth(1).waitFor();
  // The servers above it take longer, and push it down.
  await page.route('**/api/mcp*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    const servers = Array.from({ length: 40 }, (_, at) => ({ name: `s${at}`, scope: 'global', command: 'true', args: [] }));
    await route.fulfill({ json: { servers } });
  });
  await box.fill('技能');
  await box.press('Enter');
  await page.getByText('s39').waitFor();
  await page.waitForFunction(() => {
    const { top, bottom } = document.activeElement.getBoundingClientRect();
    return document.activeElement.closest('#skills') && top >= 0 && bottom <= innerHeight;
  });
  assert.deepEqual(bench.faults, []);
});

test('the keyboard goes on where it was in the list of sessions, whatever moves or goes there', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, press } = bench;
  const sessions = page.getByRole('navigation', { name: 'Sessions' });
  const named = (name) => page.getByRole('link', { name: new RegExp(`^${name}`) });
  const row = (link) => sessions.getByRole('listitem').filter({ has: link });
  const act = async (link, action) => {
    await row(link).hover();
    await row(link).getByRole('button', { name: 'Actions' }).click();
    await press(action);
  };

  for (const name of ['wren', 'crane']) {
    await bench.begin(name, `The ${name} sings.`);
  }
  const input = page.getByRole('textbox', { name: 'Rename' });
  const heading = (name) => page.getByRole('heading', { name });
  await act(heading('project'), 'Rename');
  await input.fill('Birds');
  await input.press('Enter');
  await heading('Birds').waitFor();
  await page.reload();
  await heading('Birds').waitFor();

  await act(named('wren'), 'Rename');
  await input.press('Escape');
  assert.match(await focused(page), /^wren/);

  await act(named('wren'), 'Rename');
  await input.fill('A small');
  // Someone else pins it: the row moves under the hands.
  const id = await page.evaluate(async () => {
    const { sessions } = await (await fetch('/api/sessions?details=1')).json();
    const { id } = sessions.find(({ firstMessage }) => firstMessage === 'wren');
    const body = JSON.stringify({ action: 'set', ids: [id], pinned: true });
    await fetch('/api/sessions/ui-state', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body });
    return id;
  });
  await see('Pinned');
  await page.keyboard.type(' bird');
  await page.keyboard.press('Enter');
  await row(named('A small bird')).waitFor();
  assert.match(await focused(page), /^A small bird/);

  const refusal = { status: 500, json: { error: 'The disk is full' } };
  await page.route('**/ui-state', (route) => route.fulfill(refusal), { times: 1 });
  await act(named('A small bird'), 'Archive');
  await sessions.getByRole('alert').getByText('The disk is full').waitFor();

  await page.goto(`${bench.url}sessions/${id}`);
  await see('The wren sings.');
  await act(named('A small bird'), 'Fork');
  await page.waitForURL((url) => !url.href.endsWith(id));
  await see('The wren sings.');
  await act(page.locator(`a[href$="${id}"]`), 'Delete');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click();
  await page.getByLabel('Folder').waitFor();
  await becomes(() => sessions.locator('a[href^="/sessions"]').count(), 1);
  assert.deepEqual(bench.faults, []);
});

test('the list says how runs ended that nobody has looked at', async (t) => {
  const reply = (stopReason, content = []) => ({ role: 'assistant', content, stopReason });
  const asks = reply('tooluse', [{ type: 'toolCall', id: 'a', name: 'bash', arguments: {} }]);
  const says = (text) => ({ role: 'toolResult', toolCallId: 'a', content: [{ type: 'text', text }] });
  const runs = {
    wren: [[reply('stop')], 'done'],
    crane: [[reply('error')], 'failed'],
    heron: [[reply('aborted')], 'stopped'],
    stork: [[asks, says('Command aborted')], 'stopped'],
    finch: [[asks, says('fine')], 'interrupted'],
    robin: [[], 'interrupted'],
  };
  const bench = await openWorkbench({
    prepare: (places) => {
      for (const [name, [answer]] of Object.entries(runs))
        writeSession(places, name, [{ role: 'user', content: name }, ...answer]);
    },
  });
  t.after(bench.close);
  const { page, ask, see } = bench;
  const row = (name) => page.getByRole('navigation', { name: 'Sessions' }).getByRole('link', { name });
  await page.goto(bench.url);
  for (const [name, [, ending]] of Object.entries(runs)) await row(`${name} ${ending}`).waitFor();

  await row('crane').click();
  await ask('/script', { parts: [{ say: 'It sings.' }, { wait: 'left' }] });
  await bench.begin('thrush');
  await see('It sings.');
  await row('wren').click();
  await row('thrush working').waitFor();
  await ask('/open/left');
  await row('thrush done').waitFor();
  await page.reload();
  await row('thrush done').waitFor();
  for (const name of ['wren', 'crane']) await row(new RegExp(`^${name}( now| 1m)?$`)).waitFor();
  assert.deepEqual(bench.faults, []);
});

test('the folder that was opened last shows, and the keyboard stays in the list', async (t) => {
  const prepare = ({ agent, project }) => {
    ['a', 'b'].forEach((name) => mkdirSync(join(project, name)));
    for (const name of ['theirs', 'ours'])
      writeSession({ agent, project: join(project, name) }, name, [{ role: 'user', content: 'Hello' }]);
  };
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, press } = bench;
  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(bench.project);
  await press('Browse');
  await page.getByRole('button', { name: 'a', exact: true }).waitFor();
  const held = await holdFirst(page, 'GET', '**/api/cwd/browse*', { answer: true });
  await press('a');
  await held.arrived;
  await press('b');
  const shown = page.locator('code');
  await shown.getByText(join(bench.project, 'b')).waitFor();
  await becomes(() => focused(page), '↑ Parent folder');
  const late = page.waitForResponse((response) => response.url().endsWith('a'));
  held.release();
  await (await late).finished();
  await becomes(() => shown.textContent(), join(bench.project, 'b'));
  await press('Use this folder');
  assert.equal(await page.getByLabel('Folder').inputValue(), join(bench.project, 'b'));

  // Nobody has to wait for the folders in a folder to use it.
  await press('Browse');
  await page.getByRole('button', { name: 'Parent folder' }).waitFor();
  const slow = await holdFirst(page, 'GET', '**/api/cwd/browse*', { answer: true });
  await press('↑ Parent folder');
  await slow.arrived;
  await press('Use this folder');
  assert.equal(await page.getByLabel('Folder').inputValue(), bench.project);
  const after = page.waitForResponse(/browse/);
  slow.release();
  await (await after).finished();
  await becomes(() => page.getByRole('button', { name: 'Use this folder' }).count(), 0);

  // One click leads back to a project that somebody has worked in.
  await page.getByRole('group', { name: 'Recent projects' }).getByRole('button', { name: 'theirs' }).click();
  await becomes(() => page.getByLabel('Folder').inputValue(), join(bench.project, 'theirs'));
  assert.deepEqual(bench.faults, []);
});

test('a server of tools is added and tried, and an open conversation uses it', async (t) => {
  let agent;
  const write = (name, text) => {
    mkdirSync(join(agent, 'skills', name), { recursive: true });
    writeFileSync(join(agent, 'skills', name, 'SKILL.md'), text);
  };
  const bench = await openWorkbench({
    prepare: (folders) => {
      ({ agent } = folders);
      write('lost', 'Without a description.');
      write('sing', '---\ndescription: Sings\n---\nLike a wren.');
    },
  });
  t.after(bench.close);
  const { page, ask, see, say, press } = bench;
  const server = join(bench.project, 'birds.mjs');
  const tool = { name: 'name.bird', inputSchema: { type: 'object', properties: {} } };
  const answers = {
    initialize: { protocolVersion: '2024-11-05', capabilities: { tools: {} }, serverInfo: { name: 'b', version: '1' } },
    'tools/list': { tools: [tool, tool] }, // some name one twice
    'tools/call': { content: [{ type: 'text', text: 'BIRD' }] },
  };
  writeFileSync(
    server,
    `import { createInterface } from 'node:readline';
     const answers = ${JSON.stringify(answers).replace('"BIRD"', 'process.env.BIRD + process.cwd()')};
     createInterface({ input: process.stdin }).on('line', (line) => {
       const { id, method } = JSON.parse(line);
       if (id !== undefined) console.log(JSON.stringify({ jsonrpc: '2.0', id, result: answers[method] ?? {} }));
     });`,
  );
  await talkAndOpenServers(bench);
  await see('lost/SKILL.md (description is required)');
  await page.getByText('Sings').click();
  await see('Like a wren.');
  write('sing', '---\ndescription: Sings\n---\nLike a crane.');
  await page.getByRole('checkbox', { name: 'The agent may choose it' }).click();
  await see('Like a crane.');
  await press('Add an MCP server');
  const entry = page.getByRole('textbox', { name: 'Its command' });
  await entry.fill('"far": {"serverUrl": "http://127.0.0.1/"}');
  await press('Add');
  await see('far has neither "command" nor "url"');
  await entry.fill(`BIRD="a wren" node "${server}"`);
  await page.getByRole('textbox', { name: 'Name' }).fill('our birds');
  await press('Add');
  await see('name.bird');
  await page.getByRole('checkbox', { name: 'project and all folders below it' }).check();
  await becomes(() => page.getByText('name.bird').count(), 0); // it was tried elsewhere
  await page.getByRole('link', { name: 'Back to the sessions' }).click();
  await press('Use the new ones');
  await page.getByRole('button', { name: 'Use the new ones' }).waitFor({ state: 'detached' });
  await ask('/script', [{ parts: [{ call: 'mcp__our_birds__name_bird', arguments: {} }] }, { parts: [{ say: 'Heard.' }] }]);
  await say('Name a bird');
  await see('Heard.');
  await page.getByRole('button', { name: 'name bird, our birds' }).click();
  await see(`a wren${bench.project}`);
  assert.deepEqual(bench.faults, []);
});

test('a kind of sub-agent is written, but never one that nobody could ask for', async (t) => {
  let agent;
  const bench = await openWorkbench({ prepare: (made) => (agent = made.agent) });
  t.after(bench.close);
  const { page, see, press } = bench;
  await talkAndOpenServers(bench);
  await page.getByRole('link', { name: 'Agent', exact: true }).click();
  await press('Add a kind');
  const name = page.getByLabel('Name', { exact: true });
  await name.fill('Explore');
  await page.getByLabel('When to use it').fill('For reviews');
  for (const label of ['It gets the tools of the MCP servers', 'It gets the skills', 'It works in the background'])
    await page.getByRole('checkbox', { name: label }).check();
  const level = page.locator('form').getByLabel('Thinking');
  await level.selectOption('high');
  await page.getByLabel('Turns at most').fill('5');
  await press('Save');
  await see('Explore comes with corvid.');
  await name.fill('reviewer');
  await press('Save');
  await name.waitFor({ state: 'detached' });
  const stored = () => readFileSync(join(agent, 'agents/reviewer.md'), 'utf8');
  for (const line of ['mcp: on', 'load_skills: true', 'run_in_background: true', 'thinking: high', 'max_turns: 5'])
    assert.match(stored(), new RegExp(`^${line}$`, 'm'));
  await page.locator('.row', { hasText: 'reviewer' }).getByRole('button', { name: 'Edit' }).click();
  await level.selectOption('as usual');
  await press('Save');
  await name.waitFor({ state: 'detached' });
  assert.doesNotMatch(stored(), /thinking/);
  assert.match(stored(), /max_turns: 5/);
  assert.deepEqual(bench.faults, []);
});
