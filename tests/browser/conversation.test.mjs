// A person's way through the console, in a real browser, against the real program and a scripted model.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { becomes, hold, openWorkbench, writeSession } from './workbench.mjs';

test('an answer that streams and writes a file, then is steered, stopped, and read again', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say } = bench;

  await ask('/script', [
    {
      parts: [
        { say: '~~~\nls\n~~~\nA **note** with two lines' },
        { wait: 'half' },
        { more: ' follows.' },
        { call: 'write', arguments: { path: 'note.txt', content: 'first\nsecond\n' } },
      ],
    },
    { parts: [{ say: 'It is written.' }] },
  ]);
  await bench.begin('Write a note');
  await page.getByRole('article', { name: 'Agent' }).locator('strong', { hasText: 'note' }).waitFor();
  // What has come can be clicked while more follows.
  await page.locator('pre').getByRole('button', { name: 'Copy' }).hover();
  await page.mouse.down();
  await ask('/open/half');
  await see('with two lines follows.');
  await page.mouse.up();
  await see('Copied');
  await page.getByRole('group', { name: 'Write' }).getByText('2 lines').waitFor();
  await see('It is written.');
  assert.equal(readFileSync(join(bench.project, 'note.txt'), 'utf8'), 'first\nsecond\n');

  await ask('/script', [
    {
      parts: [
        { say: 'I look at it in feet. '.repeat(9) },
        { wait: 'steered' },
        { call: 'bash', arguments: { command: 'sleep 0.2; cat note.txt' } },
      ],
    },
    { parts: [{ say: 'Two metres, then.' }] },
  ]);
  await say('How long is it?');
  await see('I look at it in feet.');
  const tab = await page.context().newPage();
  await tab.goto(page.url());
  await tab.getByText('I look at it in feet.').waitFor();
  await page.setViewportSize({ width: 390, height: 844 });
  await say('Use metres' + ', as we always do'.repeat(9));
  await page.getByRole('group', { name: 'Waiting to be read' }).getByText('Use metres').waitFor();
  const { x, width } = await page.getByRole('button', { name: 'Take back' }).boundingBox();
  assert(x + width < 390, 'A long message leaves the buttons in sight, also on a phone');
  await ask('/open/steered');
  for (const each of [page, tab]) {
    await each.getByRole('log').getByText('Two metres, then.').waitFor();
    await each.getByRole('article', { name: 'You' }).getByText('Use metres').waitFor();
  }
  assert.match(JSON.stringify((await bench.requests()).at(-1).body.messages.at(-1)), /Use metres/);

  await ask('/script', { parts: [{ say: 'This takes long. '.repeat(9) }, { silence: true }] });
  await say('Go on');
  await see('This takes long');
  await page.reload();
  await see('This takes long');
  await page.keyboard.press('Escape');
  await see('Stopped.');

  await page.reload();
  await see('Stopped.');
  await see('Two metres, then.');
  await page.getByRole('group', { name: 'Write' }).getByRole('button', { name: 'Write' }).click();
  await page.getByRole('group', { name: 'Write' }).getByText('second').waitFor();
  await page
    .getByRole('group', { name: 'Command' })
    .getByText(/^\d+\.\d s$/)
    .waitFor();
  assert.deepEqual(bench.faults, []);
});

test('a session gets another model and a name, is copied, and found by its words', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, say, press } = bench;
  const sessions = page.getByRole('navigation', { name: 'Sessions' });

  await bench.begin('Name a bird', 'The wren is small.');
  await bench.chooseModel('b-model');
  await say('Another one', 'The crane is tall.');
  const asked = await bench.requests();
  assert.deepEqual(
    asked.map(({ body }) => body.model),
    ['a-model', 'b-model'],
  );

  await press('Actions');
  await press('Rename');
  await page.getByRole('textbox', { name: 'Rename' }).fill('Birds');
  await page.getByRole('textbox', { name: 'Rename' }).press('Enter');
  await sessions.getByRole('link', { name: 'Birds', exact: true }).waitFor();

  const original = page.url();
  await press('Actions');
  await press('Fork');
  await page.waitForURL((url) => url.href !== original);
  await see('The crane is tall.');
  await say('One more', 'The heron is grey.');

  const box = page.getByRole('combobox', { name: 'Search' });
  await page.keyboard.press('Control+k');
  await box.fill('wren');
  await page.locator('mark', { hasText: 'wren' }).nth(1).waitFor();
  await page.keyboard.press('Escape');
  await page.goto(original);
  await see('The crane is tall.');
  await becomes(() => page.getByText('The heron is grey.').count(), 0);
  await page.keyboard.press('Control+k');
  await box.fill('heron');
  await page.getByRole('option', { name: 'The heron is grey.' }).waitFor();
  await page.keyboard.press('Enter');
  await page.getByRole('article', { name: 'Agent' }).getByText('The heron is grey.').waitFor();
  await page.getByRole('link', { name: 'New session', exact: true }).click();
  await page.getByLabel('Folder').waitFor();
  await becomes(() => bench.message.inputValue(), '', 'What was sent is no draft any more');
  assert.deepEqual(bench.faults, []);
});

test('a session whose folder is gone goes on in another one', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, say, press } = bench;
  const note = page.getByText("This session's folder is gone");

  await bench.begin('How is the weather?', 'It rains.');
  const original = page.url();
  renameSync(bench.project, `${bench.project}-moved`);
  await page.reload();
  await note.waitFor();
  await page.getByLabel('Folder').fill(`${bench.project}-moved`);
  await press('Go on in this folder');
  await page.waitForURL((url) => url.href !== original);
  await see('It rains.');
  await say('And now?', 'It still does.');
  await becomes(() => note.count(), 0);
  assert.deepEqual(bench.faults, []);
});

test('a conversation that was opened while its disk was silent is followed when that answers again', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, say } = bench;
  await bench.begin('Hello', 'Good morning.');
  const silence = { status: 504, json: { error: "The disk doesn't answer" } };
  await page.route('**/api/agent/*', (route) => route.fulfill(silence));
  let isSilent = true;
  await page.routeWebSocket('**/api/stream*', (socket) => {
    const server = socket.connectToServer();
    socket.onMessage((text) => {
      const { op, id, channel } = JSON.parse(text);
      if (isSilent && op === 'sub' && channel.startsWith('agent:'))
        socket.send(JSON.stringify({ op: 'sub_err', id, channel, message: silence.json.error }));
      else server.send(text);
    });
  });
  await page.reload();
  await see("The disk doesn't answer.");
  await page.unroute('**/api/agent/*');
  isSilent = false;
  await say('Are you there?', 'I am.');
  await becomes(() => page.getByRole('alert').count(), 0);
  assert.deepEqual(bench.faults, []);
});

test('markup in a name, a prompt, an answer or a file appears as it was written', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, press } = bench;
  const live = '<img src=x onerror="throw Error(1)">';
  const folder = join(bench.project, live);
  mkdirSync(folder);
  writeFileSync(join(folder, live), `inside: ${live}`);

  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(bench.project);
  await press('Browse');
  await press(live);
  await press('Use this folder');
  await ask('/script', [
    { parts: [{ say: `**Look** at ${live} first` }, { call: 'read', arguments: { path: live } }] },
    { parts: [{ say: `As code:\n\n\`\`\`html\n${live}\n\`\`\`` }] },
  ]);
  await bench.say(`What is ${live}`);

  const agent = page.getByRole('article', { name: 'Agent' });
  await agent.locator('pre', { hasText: live }).waitFor();
  await agent.getByText(`Look at ${live} first`).waitFor();
  await page.getByRole('group', { name: 'Read' }).getByRole('button', { name: 'Read' }).click();
  await page.getByRole('group', { name: 'Read' }).getByText(`inside: ${live}`).waitFor();
  await page.getByRole('article', { name: 'You' }).getByText(`What is ${live}`).waitFor();
  await page.getByRole('navigation', { name: 'Sessions' }).getByRole('heading', { name: live }).waitFor();
  await becomes(() => page.locator('img').count(), 0);
  assert.deepEqual(bench.faults, []);
});

test('back to an earlier message, and from branch to branch', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, see, say } = bench;
  const message = (role, text) => page.getByRole('article', { name: role }).filter({ hasText: text });
  const texts = async () => (await page.getByRole('article').allInnerTexts()).map((text) => text.trim());

  await bench.begin('Which colour?', 'It is red.');
  await say('Which shape?', 'It is round.');

  await message('You', 'Which shape?').getByRole('button', { name: 'Edit' }).click();
  await answer('It is small.');
  // Who is quick has gone back before the page learns that the answer is stored, and where.
  const letGo = await hold(page, /context\?(?!.*leafId)/);
  await page.getByRole('textbox', { name: 'Edit' }).fill('Which size?');
  await page.getByRole('textbox', { name: 'Edit' }).press('Enter');
  await see('It is small.');
  await page.getByRole('button', { name: 'Previous branch' }).click();
  await see('It is round.');
  const before = ['Which colour?', 'It is red.', 'Which shape?', 'It is round.'];
  assert.deepEqual(await texts(), before);
  await letGo();
  await page.evaluate(() => new Promise(requestAnimationFrame));
  assert.deepEqual(await texts(), before, 'What was asked for before comes too late');
  await message('You', 'Which shape?').getByRole('button', { name: 'Edit' }).click();
  await becomes(() => page.getByRole('textbox', { name: 'Edit' }).inputValue(), 'Which shape?');
  await page.keyboard.press('Escape');

  await message('Agent', 'It is red.').getByRole('button', { name: 'Go on from here' }).click();
  await message('Agent', 'It is round.').waitFor({ state: 'detached' });
  await say('Which weight?', 'It is heavy.');
  await see('3 of 3');
  assert.deepEqual(await texts(), ['Which colour?', 'It is red.', 'Which weight?', 'It is heavy.']);
  const { messages } = (await bench.requests()).at(-1).body;
  assert.equal(messages.length, 3, 'The model reads the branch, and nothing else');
  const showBranch = await hold(page, /leafId/);
  await page.getByRole('button', { name: 'Previous branch' }).dblclick(); // before the first half has an answer
  showBranch();
  await see('1 of 3');
  assert.deepEqual(bench.faults, []);
});

test('other tools, a message taken back, and a program that dies in the middle of an answer', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, answer, see, say, press, message } = bench;

  await bench.begin('Hello', 'Good morning.');
  await press('Tools');
  await page.getByRole('checkbox', { name: 'bash' }).click();
  await page.getByRole('checkbox', { name: 'bash', checked: false }).waitFor();
  await page.keyboard.press('Escape');

  const said = 'This is said before the program dies. '.repeat(4);
  await ask('/script', { parts: [{ say: said }, { silence: true }] });
  await say('Tell me more');
  await see('This is said');
  const { tools } = (await bench.requests()).at(-1).body;
  assert.deepEqual(tools.map(({ name }) => name).sort(), ['edit', 'read', 'write']);
  await say('And be quick');
  await press('Take back');
  await page.getByRole('button', { name: 'Take back' }).waitFor({ state: 'detached' });
  await becomes(() => message.inputValue(), 'And be quick');

  await bench.stop('SIGKILL');
  await see('The connection to corvid is lost.');
  await bench.restart();
  await see('Interrupted. The agent does not remember this part.');
  await page.getByText('The connection to corvid is lost.').waitFor({ state: 'detached' });
  await page.getByText('This is said').waitFor();
  await becomes(() => message.inputValue(), 'And be quick');
  await answer('Here is the rest.');
  await press('Go on');
  await see('Here is the rest.');

  await answer('');
  await say('Is that all?');
  await see('The model sent an empty reply.');

  await page.reload();
  await see('Good morning.');
  await see('Here is the rest.');
  assert.deepEqual(bench.faults, []);
});

test('a new session opens although the server was quicker to list it', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page } = bench;
  await page.route('**/api/agent/new', async (route) => {
    const response = await route.fetch();
    await page.waitForResponse(/sessions\?details=1/);
    await route.fulfill({ response });
  });
  await bench.begin('Hello', 'Good morning.');
  assert.deepEqual(bench.faults, []);
});

test('a long reply looks the same while it grows and when it is read again', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see } = bench;
  const prose = (name) => `The ${name} reads its sensors every minute and keeps *all* that they say. `.repeat(12);
  const reply = [
    prose('first'),
    '```npm install``` comes before all else.',
    prose('second'),
    '1. A step\n\n   ```sh\n   npm test\n   ```\n\n2. Another one',
    prose('third'),
    '~~~~md\n```\ninner\n```\n' + 'a line of the listing\n'.repeat(200) + '~~~~',
    prose('fourth'),
  ].join('\n\n');
  await ask('/script', {
    parts: [{ say: reply.slice(0, 3000), piece: 7 }, { pause: 50 }, { more: reply.slice(3000), piece: 50 }, { wait: 'seen' }],
  });
  await bench.begin('Explain it');
  await see('The fourth reads');
  const article = page.getByRole('article', { name: 'Agent' });
  const look = () =>
    article.evaluate((element) => ({
      prose: [...element.querySelectorAll('p em')].length,
      code: [...element.querySelectorAll('pre code')].map(({ textContent }) => textContent).join(''),
      steps: element.querySelectorAll('ol > li').length,
    }));
  const growing = await look();
  assert.equal(growing.prose, 48);
  assert.equal(growing.steps, 2);
  assert.match(growing.code, /^npm test\n```\ninner\n```\n(a line of the listing\n){200}$/);
  // What moves can be clicked: while an answer grows, it always does.
  const isHit = await page.evaluate(async () => {
    document.querySelector('[role=log]').parentElement.scrollBy(0, -20);
    for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
    return document.elementFromPoint(innerWidth / 2, innerHeight / 2).closest('article') !== null;
  });
  assert.equal(isHit, true);
  await ask('/open/seen');
  await article.and(page.locator('[aria-busy=false]')).waitFor();
  assert.deepEqual(await look(), growing);
  await page.reload();
  await see('The fourth reads');
  assert.deepEqual(await look(), growing);

  // Whoever changes a message follows the new answer.
  await see(/^Context \d/); // the page follows the agent again
  await bench.say('Is it short?', 'It is short.');
  const long = { more: `\n\n${prose('fifth')}\n\n${prose('sixth')}\n\nThat is all.` };
  await ask('/script', { parts: [{ say: 'It is long. '.repeat(9) }, { wait: 'begun' }, long] });
  await page.getByRole('button', { name: 'Edit' }).last().click();
  await page.getByRole('textbox', { name: 'Edit' }).press('Enter');
  await see('It is long.');
  await ask('/open/begun');
  const isInSight = (element) => element.getBoundingClientRect().bottom < innerHeight;
  await becomes(() => article.getByText('That is all.').evaluate(isInSight), true);
  assert.deepEqual(bench.faults, []);
});

test('what somebody marks or clicks in a reply stays there while the reply grows', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see } = bench;
  const rest = 'It goes on. '.repeat(200);
  const parts = [
    { say: `- Read [the manual](${bench.url}api/health)\n- Take it`, piece: 5 },
    { wait: 'pressed' },
    { more: ' slowly\n- Listen\n\n```js\nconst marked = 1;', piece: 5 },
    { wait: 'marked' },
    { more: `\nconst last = 2;\n\`\`\`\n\n${rest}\n\n${rest}`, piece: 50 },
    { wait: 'seen' },
  ];
  await ask('/script', { parts });
  await bench.begin('Explain it');
  await see('Take it');
  await page.getByRole('link', { name: 'the manual' }).hover();
  await page.mouse.down();
  await ask('/open/pressed');
  await see('const marked');
  const opened = page.waitForEvent('popup');
  await page.mouse.up();
  await (await opened).close();

  await page.getByText('const marked').dblclick({ position: { x: 2, y: 2 } });
  const marked = () => page.evaluate(() => getSelection().toString().trim());
  assert.equal(await marked(), 'const');
  await ask('/open/marked');
  await page.locator('pre span').first().waitFor({ state: 'attached' }); // the colours
  assert.equal(await marked(), 'const');
  await ask('/open/seen');
  assert.deepEqual(bench.faults, []);
});

test('a summary shows on every page, ends with Stop, and is made of what is shown', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, ask, see, say, press } = bench;
  await answer('It is long. '.repeat(10_000));
  await bench.begin('What is it?');
  await see('It is long.');
  await say('Which colour?', 'It is red.');
  await answer('It is round.');
  await page.getByRole('article', { name: 'You' }).last().getByRole('button', { name: 'Edit' }).click();
  await page.getByRole('textbox', { name: 'Edit' }).fill('Which shape?');
  await page.getByRole('textbox', { name: 'Edit' }).press('Enter');
  await see('It is round.');

  await ask('/script', { parts: [{ silence: true }] });
  await page.getByRole('button', { name: 'Context' }).click();
  await press('Summarise earlier messages');
  const tab = await page.context().newPage();
  await tab.goto(page.url());
  const status = tab.getByRole('log').getByText('Summarising…');
  await status.waitFor();
  await tab.getByRole('button', { name: 'Stop', exact: true }).click();
  await status.waitFor({ state: 'detached' });
  await tab.getByRole('button', { name: 'Previous' }).click();
  await tab.getByText('It is red.').waitFor();
  await ask('/script', [{ parts: [{ wait: 'left' }, { say: 'It is long.' }] }, { parts: [{ say: 'It is heavy.' }] }]);
  await tab.getByRole('button', { name: 'Context' }).click();
  await tab.getByRole('button', { name: 'Summarise earlier messages' }).click();
  await status.waitFor();
  await tab.getByRole('button', { name: 'Next' }).click();
  await tab.getByText('It is round.').waitFor();
  await ask('/open/left');
  await status.waitFor({ state: 'detached' });
  await tab.getByRole('textbox', { name: 'Message' }).fill('Which weight?');
  await tab.keyboard.press('Enter');
  await tab.getByRole('log').getByText('It is heavy.').waitFor();
  await tab.getByRole('log').getByText('Which shape?').waitFor();
  // What is read while the message is on its way can still be the branch that was summarised.
  await becomes(() => tab.getByRole('button', { name: 'Previous' }).count(), 1);
  await tab.getByRole('button', { name: 'Previous' }).click();
  await tab.getByText('Earlier messages were summarised').waitFor();
  await tab.getByText('It is red.').waitFor();
  assert.deepEqual(bench.faults, []);
});

test('a task that a crash has broken off is told from one that somebody has stopped', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say, press } = bench;
  const endless = { parts: [{ say: 'I wait.' }, { call: 'bash', arguments: { command: 'sleep 1000' } }] };
  await ask('/script', [endless, { parts: [{ say: 'I go on.' }] }, endless]);
  await bench.begin('Wait');
  await page.getByRole('group', { name: 'Command' }).waitFor();
  await bench.stop('SIGKILL');
  await bench.restart();
  await see('The answer was cut off.');
  await press('Go on');
  await see('I go on.');
  await say('Wait again');
  await page.getByRole('group', { name: 'Command' }).nth(1).waitFor();
  await press('Stop');
  await see('Stopped');
  assert.equal(await page.evaluate(() => document.activeElement.id), 'message');
  await page.reload();
  await see('Stopped');
  await becomes(() => page.getByText('The answer was cut off.').count(), 0);

  // Nobody would write the reports that an agent waits for, which has said its last word.
  await page.request.put(bench.url + 'api/subagents/settings', { data: { enabled: true } });
  const task = { prompt: 'Look', description: 'Look around', run_in_background: true };
  const untilAsked = { command: 'until [ -e asked ]; do sleep 0.05; done' };
  const calls = { parts: [{ call: 'subagent', arguments: task }, { call: 'bash', arguments: untilAsked }] };
  await ask('/script', [calls, endless, { parts: [{ say: 'I wait for the report.' }] }, { parts: [{ say: 'I look myself.' }] }]);
  const asked = (await bench.requests()).length;
  await bench.begin('Hand it on');
  while ((await bench.requests()).length < asked + 2);
  writeFileSync(join(bench.project, 'asked'), '');
  await see('I wait for the report.');
  await bench.stop('SIGKILL');
  await bench.restart();
  await see('The sub-agents were cut off.');
  await press('Go on');
  await see('I look myself.');
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  await becomes(() => page.getByText('The sub-agents were cut off.').count(), 0);
  assert.deepEqual(bench.faults, []);
});

test('a command that begins and ends while its conversation opens has ended there, too', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see } = bench;
  const state = (tab) => tab.getByRole('group', { name: 'Command' }).getAttribute('data-state');
  await ask('/script', [
    {
      parts: [
        { say: 'I wait for it. '.repeat(9) },
        { wait: 'begin' },
        { call: 'bash', arguments: { command: 'until [ -e go ]; do sleep 0.05; done' } },
      ],
    },
    { parts: [{ say: 'And now I think. '.repeat(9) }, { silence: true }] },
  ]);
  await bench.begin('Wait');
  await see('I wait for it.');

  // What happens after each of the first two answers was written, and before it arrives.
  const meanwhile = [
    async () => {
      await ask('/open/begin');
      await becomes(() => state(page), 'running');
    },
    async () => {
      writeFileSync(join(bench.project, 'go'), '');
      await see('And now I think.');
    },
  ];
  const tab = await page.context().newPage();
  await tab.route('**/context?*', async (route) => {
    const response = await route.fetch();
    await meanwhile.shift()?.();
    await route.fulfill({ response });
  });
  await tab.goto(page.url());
  await becomes(() => state(tab), 'done');
  assert.deepEqual(bench.faults, []);
});

test('a conversation opens as it stands, though its agent has not told yet', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask } = bench;
  const calls = ['true', 'sleep 1000'].map((command) => ({ call: 'bash', arguments: { command } }));
  await ask('/script', [{ parts: calls }]);
  const states = (tab) => tab.getByRole('group', { name: 'Command' }).evaluateAll((all) => all.map((one) => one.dataset.state));
  await bench.begin('Wait');
  await becomes(() => states(page), ['done', 'running']);

  const tab = await page.context().newPage();
  let letGo;
  const gate = new Promise((resolve) => (letGo = resolve));
  await tab.routeWebSocket('**/api/stream*', (socket) => void gate.then(() => socket.connectToServer()));
  await tab.goto(page.url());
  await tab.getByRole('group', { name: 'Command' }).first().waitFor();
  assert.equal(await tab.getByText('Interrupted').count(), 0);
  await tab.getByRole('button', { name: 'Stop' }).waitFor();
  letGo();
  await becomes(() => states(tab), ['done', 'running']);
  assert.deepEqual(bench.faults, []);
});

test('steps that went well fold into a line once the agent has gone on', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see } = bench;
  const run = (command) => ({ parts: [{ call: 'bash', arguments: { command } }] });
  const commands = page.getByRole('group', { name: 'Command' });
  await ask('/script', [
    run('echo one'),
    { parts: [{ think: 'A second one is needed.' }, ...run('echo two').parts] },
    ...['false', 'echo four', 'echo five', 'echo six', 'sleep 60'].map(run),
    { parts: [{ say: 'All is well.' }] },
  ]);
  await bench.begin('Check it');
  await commands.filter({ hasText: /sleep 60.*Running · [1-9]/ }).waitFor();
  const shown = async () => (await commands.allInnerTexts()).map((text) => /(echo|sleep) \w+|false/.exec(text)?.[0]);
  await becomes(() => shown(), ['false', 'echo five', 'echo six', 'sleep 60']);

  const line = page.getByRole('button', { name: '3 commands' });
  await line.click();
  await becomes(() => commands.count(), 7);
  await commands.filter({ hasText: 'echo two' }).getByRole('button').click();
  await line.click();
  await becomes(() => shown(), ['echo two', 'false', 'echo five', 'echo six', 'sleep 60']);

  await page.keyboard.press('Control+f');
  await page.keyboard.type('FOUR');
  await see('2 of 2'); // in the command, and in what it said
  await commands.filter({ hasText: 'echo four' }).waitFor();
  await page.keyboard.press('Enter');
  await see('1 of 2');
  await page.getByRole('searchbox').fill('second one');
  await page.locator('blockquote').getByText('A second one is needed.').waitFor();
  assert.deepEqual(bench.faults, []);
});

test('words that were found are in sight, and one comes back to where one stopped reading', async (t) => {
  const lines = Array.from({ length: 900 }, (_, i) => `const reading${i} = sensor(${i});`).join('\n');
  const said = [
    { role: 'user', content: 'Show the code' },
    { role: 'assistant', content: [{ type: 'text', text: '```ts\n' + lines + '\n```' }] },
    { role: 'user', content: 'Thanks' },
  ];
  const bench = await openWorkbench({
    prepare: (places) => {
      writeSession(places, 'long', said);
      writeSession(places, 'short', [{ role: 'user', content: 'Hello' }]);
    },
  });
  t.after(bench.close);
  const { page, see } = bench;
  /** The words that are marked, and how far from the middle they are. */
  const marked = () =>
    page.evaluate(() => {
      const [words] = CSS.highlights.get('chosen') ?? [];
      const { top, height } = document.querySelector('[role=log]').parentElement.getBoundingClientRect();
      return words && `${words} ${Math.round((words.getBoundingClientRect().top - top) / height - 0.5)}`;
    });
  await page.goto(bench.url + 'sessions/long');
  await see('Thanks');
  await page.keyboard.press('Control+f');
  await page.keyboard.type('reading300');
  await see('1 of 1');
  await becomes(marked, 'reading300 0');

  const scrolled = () => page.evaluate(() => document.querySelector('[role=log]').parentElement.scrollTop);
  const before = await scrolled();
  const link = (name) => page.getByRole('navigation', { name: 'Sessions' }).getByRole('link', { name });
  await link('Hello').click();
  await page.getByRole('article').getByText('Hello').waitFor();
  await becomes(() => page.getByRole('searchbox').count(), 0);
  await link('Show the code').click();
  await becomes(scrolled, before);

  await page.keyboard.press('Control+k');
  await page.getByRole('combobox', { name: 'Search' }).fill('reading700');
  await page.getByRole('option', { name: 'reading700' }).waitFor();
  await page.keyboard.press('Enter');
  await becomes(marked, 'reading700 0');
  assert.deepEqual(bench.faults, []);
});

test('each card of a sub-agent leads to its own, also while tasks that begin alike are under way', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say } = bench;
  await page.request.put(bench.url + 'api/subagents/settings', { data: { enabled: true } });
  const parts = ['first', 'second', 'third'];
  const task = (part) => `You know this project. Read all that there is, and tell what is wrong in the ${part} part.`;
  const calls = parts.map((part) => ({ call: 'subagent', arguments: { prompt: task(part), description: 'Read' } }));
  const works = { parts: [{ say: 'I read.' }, { wait: 'read' }] };
  await ask('/script', [{ parts: calls }, works, works, works, { parts: [{ say: 'All is **well**.' }] }]);
  await bench.begin('Is all well?');
  const cards = page.getByRole('group', { name: 'Sub-agent' });
  for (const part of parts) {
    await cards.filter({ hasText: `the ${part} part` }).getByRole('link').click();
    await page.getByRole('article', { name: 'You' }).getByText(`the ${part} part`).waitFor();
    await page.goBack();
  }
  await cards.getByText(/Running · \d/).first().waitFor(); // the page follows the agent again
  await ask('/open/read');
  await see('All is well.');
  await page.locator('[aria-live=polite]', { hasText: 'All is well.' }).waitFor({ state: 'attached' });
  await bench.answer('It is.');
  await say('Thanks');
  await page.getByRole('button', { name: '3 sub-agents' }).waitFor();
  assert.deepEqual(bench.faults, []);
});

test('a refused key is told in the language of the page, and mended from there', async (t) => {
  const bench = await openWorkbench({ device: { locale: 'zh-CN' } });
  t.after(bench.close);
  const { page, ask } = bench;
  const refused = page.locator('[aria-live=polite]', { hasText: 'scripted 拒绝了密钥。' });
  await ask('/script', { status: 401, body: '{"error":{"message":"invalid x-api-key"}}' });
  await page.goto(bench.url);
  await page.getByLabel('文件夹').fill(bench.project);
  await page.getByRole('textbox', { name: '消息' }).fill('你好');
  await page.keyboard.press('Enter');
  await refused.waitFor({ state: 'attached' });
  await page.getByText('详细信息').click();
  await page.getByText('http error 401: invalid x-api-key').waitFor();
  await page.getByRole('link', { name: '更换密钥' }).click();
  await page.waitForFunction(() => document.activeElement?.type === 'password');
  await page.keyboard.type('another-key'); // in place of the old one
  await bench.answer('It is tried first.');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '编辑' }).waitFor();

  await page.getByRole('link', { name: '返回会话' }).click();
  await bench.answer('早上好。');
  await page.getByRole('button', { name: '重试' }).click();
  await page.getByRole('log').getByText('早上好。').waitFor();
  const { headers } = (await bench.requests()).at(-1);
  assert.match(JSON.stringify(headers), /"another-key"/);
  assert.deepEqual(bench.faults, []);
});
