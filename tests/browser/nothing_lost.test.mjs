// What a person writes arrives once or comes back, whatever happens meanwhile.
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { becomes, hold, openWorkbench, writeSession } from './workbench.mjs';

const isCommand = (request, type) => request.method() === 'POST' && request.postDataJSON()?.type === type;

test('a picture that the server makes smaller leaves its message as it was', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say, press, message } = bench;
  await bench.begin('Hello', 'Good morning.');
  const picture = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 3000, height: 10 });
    return canvas.toDataURL().split(',')[1];
  });
  const attach = async () => {
    const file = { name: 'wide.png', mimeType: 'image/png', buffer: Buffer.from(picture, 'base64') };
    await page.locator('input[type=file]').setInputFiles(file);
    await page.getByRole('button', { name: 'Remove' }).waitFor();
  };

  await ask('/script', { parts: [{ say: 'It is a line. '.repeat(9) }, { silence: true }] });
  await attach();
  await page.getByRole('link', { name: 'New session', exact: true }).click();
  await page.getByLabel('Folder').waitFor();
  await becomes(() => page.getByRole('button', { name: 'Remove' }).count(), 0);
  await page.goBack();
  await page.getByRole('button', { name: 'Remove' }).waitFor();
  await say('What is this?');
  await see('It is a line.');
  await becomes(() => page.getByRole('log').getByText('What is this?').count(), 1);
  await attach();
  await say('And this?');
  await page.getByRole('button', { name: 'Remove' }).waitFor({ state: 'detached' });
  await press('Take back');
  await page.getByRole('button', { name: 'Remove' }).waitFor();
  await becomes(() => message.inputValue(), 'And this?');

  // Another page knows only what the server tells.
  await message.press('Enter');
  await page.getByRole('group', { name: 'Waiting to be read' }).getByText('And this?').waitFor();
  await page.reload();
  await press('Take back');
  await page.getByRole('button', { name: 'Remove' }).waitFor();
  await becomes(() => message.inputValue(), 'And this?');
  await press('Stop');
  await see('Stopped.');
  await page.getByRole('article', { name: 'You' }).last().getByRole('button', { name: 'Edit' }).click();
  await becomes(() => page.getByRole('textbox', { name: 'Edit' }).inputValue(), 'What is this?');
  assert.deepEqual(bench.faults, []);
});

test('what a run never took comes back, also when that is known before the answer', async (t) => {
  let sessions;
  const bench = await openWorkbench({ prepare: ({ agent }) => (sessions = join(agent, 'sessions')) });
  t.after(bench.close);
  const { page, answer, see, say, message } = bench;
  await bench.begin('Hello', 'Good morning.');
  await see(/^Context \d/); // the page follows the agent

  const file = readdirSync(sessions, { recursive: true }).find((name) => name.endsWith('.jsonl'));
  renameSync(join(sessions, file), join(sessions, 'kept'));
  mkdirSync(join(sessions, file)); // nothing can be written there
  const letGo = await hold(page, '**/api/agent/*', (request) => isCommand(request, 'prompt'));
  await say('Keep these words');
  await page.getByRole('alert').waitFor();
  letGo();
  await page.waitForFunction(() => !document.querySelector('textarea').readOnly);
  await becomes(() => message.inputValue(), 'Keep these words');

  rmdirSync(join(sessions, file));
  renameSync(join(sessions, 'kept'), join(sessions, file));
  await page.evaluate(() => {
    Storage.prototype.setItem = () => {
      throw new DOMException('The browser has no room left.', 'QuotaExceededError');
    };
  });
  await answer('They are kept.');
  await message.fill('Are they kept?');
  await message.press('Enter');
  await see('They are kept.');
  await becomes(() => page.getByRole('alert').count(), 0);
  assert.deepEqual(bench.faults, []);
});

test('a message counts once, wherever the line breaks on its way', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say, message } = bench;
  await ask('/script', ['Good morning.', 'One.', 'Two.', 'Three.'].map((text) => ({ parts: [{ say: text }] })));
  await page.route('**/api/agent/new', (route) => route.abort(), { times: 1 });
  await bench.begin('Hello');
  await see('Good morning.');
  const breaks = [() => {}, (route) => route.fetch()]; // before the server has it, and before its answer is back
  await page.route('**/api/agent/*', async (route) => {
    if (!isCommand(route.request(), 'prompt') || breaks.length === 0) return route.fallback();
    await breaks.shift()(route);
    await route.abort();
  });
  await say('One?');
  await see('One.');
  await say('Two?');
  await see('Two.');
  await say('Three?'); // goes out when it is known what became of the one before
  await see('Three.');
  assert.equal((await bench.requests()).length, 4);
  await becomes(() => message.inputValue(), '');

  await hold(page, '**/api/agent/*', (request) => isCommand(request, 'prompt'));
  await say('Four?', 'Four.');
  await page.reload(); // before the answer to the request
  await see('Four.');
  await page.waitForFunction(() => document.querySelector('#message')?.value === '');

  await ask('/script', ['Five.', 'Six.'].map((text) => ({ parts: [{ say: text }] })));
  let arrive;
  await page.route('**/api/agent/*', (route) => {
    if (!isCommand(route.request(), 'prompt') || arrive) return route.fallback();
    arrive = () => route.fetch();
  });
  await say('Five?');
  const letGo = await hold(page, '**/context?*');
  await page.reload();
  await arrive();
  while ((await bench.requests()).length < 6);
  await becomes(() => message.inputValue(), 'Five?');
  await message.press('Enter'); // the page can't know yet that it has arrived
  await say('Six?');
  letGo();
  await see('Six.');
  await becomes(() => page.getByRole('article', { name: 'You' }).filter({ hasText: 'Five?' }).count(), 1);
  assert.deepEqual(bench.faults, []);
});

test('what somebody does counts once, wherever the line breaks', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say, press, message } = bench;
  /** The answer to such a request is lost. */
  const loseAnswer = async (path, isMeant = () => true) => {
    let isFirst = true;
    await page.route(path, async (route) => {
      if (!isFirst || route.request().method() === 'GET' || !isMeant(route.request())) return route.fallback();
      isFirst = false;
      await route.fetch();
      await route.abort();
    });
  };
  await bench.begin('wren', 'The wren sings.');
  const original = page.url();
  await loseAnswer('**/fork');
  await press('Actions');
  await press('Fork');
  await page.waitForURL((url) => url.href !== original);
  await becomes(() => page.getByRole('navigation', { name: 'Sessions' }).locator('a[href^="/sessions"]').count(), 2);

  await ask('/script', { parts: [{ say: 'This takes long. '.repeat(9) }, { silence: true }] });
  await say('How long is it?');
  await see('This takes long.');
  await say('Use metres');
  await page.getByRole('group', { name: 'Waiting to be read' }).getByText('Use metres').waitFor();
  await loseAnswer('**/api/agent/*', (request) => isCommand(request, 'clear_queue'));
  await press('Take back');
  await becomes(() => message.inputValue(), 'Use metres');

  // What couldn't be read comes by itself, though nothing else is asked for.
  mkdirSync(join(bench.project, 'nest'));
  await page.route('**/api/files/**', (route) => route.abort(), { times: 1 });
  await page.goto(original + '?pane=files');
  await page.getByRole('region', { name: 'Files' }).getByText('nest').waitFor();
  await page.getByRole('alert').waitFor({ state: 'detached' });
  assert.deepEqual(bench.faults, []);
});

test('the same words count again, also when the line breaks', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, say } = bench;
  await bench.begin('Which colour?', 'It is red.');
  await say('Which shape?', 'It is round.');
  const first = page.getByRole('article', { name: 'Agent' }).filter({ hasText: 'It is red.' });
  await first.getByRole('button', { name: 'Go on from here' }).click();
  await page.getByRole('log').getByText('It is round.').waitFor({ state: 'detached' });

  const breaks = ['navigate_tree', 'prompt'];
  await page.route('**/api/agent/*', (route) => {
    if (!isCommand(route.request(), breaks[0])) return route.fallback();
    breaks.shift();
    return route.abort();
  });
  await say('Which shape?', 'It is square.');
  assert.equal((await bench.requests()).at(-1).body.messages.length, 3);
  assert.deepEqual(bench.faults, []);
});

test('what was written last stands there, in whichever tab', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, see, message } = bench;
  const open = async (name) => {
    await page.getByRole('navigation', { name: 'Sessions' }).getByRole('link', { name }).click();
    await see(`The ${name} sings.`);
  };
  for (const name of ['crane', 'wren']) {
    await bench.begin(name, `The ${name} sings.`);
  }
  const tab = await page.context().newPage();
  await tab.goto(page.url());
  await open('crane');
  await tab.getByRole('textbox', { name: 'Message' }).fill('A long text');
  await open('wren');
  await becomes(() => message.inputValue(), 'A long text');

  // What has been sent from there was something else.
  await open('crane');
  await answer('It is brown.');
  await tab.getByRole('textbox', { name: 'Message' }).fill('Which colour?');
  await tab.getByRole('textbox', { name: 'Message' }).press('Enter');
  await tab.getByRole('log').getByText('It is brown.').waitFor();
  await open('wren');
  await becomes(() => message.inputValue(), 'A long text');
  assert.deepEqual(bench.faults, []);
});

test('what waited when the server died comes back, also to who looked elsewhere', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say, message } = bench;
  await bench.begin('wren', 'The wren sings.');
  await ask('/script', { parts: [{ say: 'This takes long. '.repeat(9) }, { silence: true }] });
  await bench.begin('How long is it?');
  await see('This takes long.');
  await say('Use metres');
  await page.getByRole('group', { name: 'Waiting to be read' }).getByText('Use metres').waitFor();
  await page.getByRole('navigation', { name: 'Sessions' }).getByRole('link', { name: 'wren' }).click();
  await see('The wren sings.');
  await bench.stop('SIGKILL');
  await bench.restart();
  await page.goBack();
  await see('How long is it?');
  await becomes(() => message.inputValue(), 'Use metres');
  assert.deepEqual(bench.faults, []);
});

test('of two messages in the same words, the one that died with the server comes back', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say, answer, message } = bench;
  let isDeaf = false;
  await page.routeWebSocket(/stream/, (socket) => {
    const server = socket.connectToServer();
    server.onMessage((event) => isDeaf || socket.send(event));
  });
  await ask('/script', { parts: [{ say: 'This takes long. '.repeat(9) }, { silence: true }] });
  await bench.begin('How long is it?');
  await see('This takes long.');
  isDeaf = true; // the server dies before the page hears that the message waits
  const taken = page.waitForResponse((response) => isCommand(response.request(), 'prompt'));
  await say('Go on');
  await (await taken).finished();
  await bench.stop('SIGKILL');
  isDeaf = false;
  await say('Go on');
  await answer('I do.');
  const letGo = await hold(page, '**/context?*tail=50*'); // so the second one arrives before the page looks
  await bench.restart();
  await see('I do.');
  await letGo();
  await becomes(() => message.inputValue(), 'Go on');
  await becomes(() => page.getByRole('log').getByText('Go on').count(), 1);
  assert.deepEqual(bench.faults, []);
});

test('a message goes where it was written, wherever somebody looks when its turn comes', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, say, message } = bench;
  const row = (name) => page.getByRole('navigation', { name: 'Sessions' }).getByRole('link', { name });
  const open = async (name) => {
    await row(name).click();
    await page.getByRole('log').getByText(`The ${name} sings.`).waitFor();
  };
  const said = () => page.getByRole('article', { name: 'You' }).allInnerTexts();
  for (const name of ['wren', 'crane']) {
    await bench.begin(name, `The ${name} sings.`);
  }
  let isBroken = true;
  await page.route('**/api/agent/*', (route) =>
    isBroken && isCommand(route.request(), 'prompt') ? route.abort() : route.fallback(),
  );
  await say('How tall?');
  await say('How old?');
  await message.fill('For the crane');
  await open('wren');
  await becomes(() => message.inputValue(), '');
  await message.fill('For the wren');
  await open('crane');
  await becomes(() => message.inputValue(), 'For the crane');
  for (const text of ['How tall?', 'How old?']) await becomes(() => page.getByText(text).count(), 1);
  await open('wren');

  await ask('/script', Array(2).fill({ parts: [{ say: 'Look it up.' }] }));
  isBroken = false;
  await row('crane done').waitFor();
  await becomes(() => message.inputValue(), 'For the wren');
  await becomes(said, ['wren']);
  await open('crane');
  await becomes(said, ['crane', 'How tall?', 'How old?']);
  await becomes(() => message.inputValue(), 'For the crane');
  assert.deepEqual(bench.faults, []);
});

test('what is sent while an earlier message has no answer yet stays in sight', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, ask, see, say } = bench;
  await bench.begin('Hello', 'Good morning.');
  const letGo = await hold(page, '**/api/agent/*', (request) => isCommand(request, 'prompt'));
  await ask('/script', ['It is red.', 'It is round.'].map((text) => ({ parts: [{ say: text }] })));
  await say('Which colour?');
  await see('It is red.');
  await say('Which shape?');
  await see('Which shape?');
  letGo();
  await see('It is round.');
  await becomes(() => page.getByText('Which shape?').count(), 1);

  await ask('/script', { parts: [{ say: 'I look.' }, { silence: true }] });
  await say('Which size?');
  await see('I look.');
  await page.route('**/api/agent/*', () => {}); // nothing gets there any more
  await say('Look closer.');
  await see('Look closer.');
  assert.deepEqual(bench.faults, []);
});

test('an odd message of another program hides none of the others', async (t) => {
  const messages = [
    { role: 'user', content: 'The first' },
    null,
    { role: 'assistant', content: 5 },
    { role: 'assistant', content: [null, { type: 'text', text: 5 }, { type: 'thinking' }], errorMessage: 5 },
    { role: 'assistant', content: [{ type: 'image', source: { url: 5 } }] },
    { role: 'assistant', content: '[Nowhere](%ff)' },
    { role: 'custom', customType: 'custom', content: 'Stopped early', display: true },
    { role: 'user', content: 'The last' },
  ];
  const unexpected = { role: 'assistant', content: 'Its notice is none', transcriptNotices: [null] };
  let says;
  const prepare = (places) => {
    says = (text) => writeSession(places, 'odd', [...messages, { role: 'user', content: text }]);
    writeSession(places, 'odd', messages);
    writeSession(places, 'worse', [messages[0], unexpected, ...messages.slice(1)]);
  };
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, faults } = bench;
  const log = page.getByRole('log');
  const seeAll = async () => {
    for (const text of ['The first', 'Nowhere', 'Stopped early', 'The last']) await log.getByText(text).waitFor();
  };
  await page.goto(bench.url + 'sessions/odd');
  await seeAll();
  says('Said there');
  await page.evaluate(() => dispatchEvent(new Event('focus'))); // somebody comes back to this window
  await log.getByText('Said there').waitFor();
  assert.deepEqual(faults, []);

  // What nobody has thought of takes only its own place.
  await page.goto(bench.url + 'sessions/worse');
  await seeAll();
  await log.getByText("This couldn't be shown.").waitFor();
  assert.match(faults.join(), /null/);
});

test('a turn with more tools than a page holds is shown whole', async (t) => {
  const calls = Array.from({ length: 400 }, (_, i) => ({ type: 'toolCall', id: `call-${i}`, name: 'ls', arguments: {} }));
  const results = calls.map(({ id }) => ({ role: 'toolResult', toolCallId: id, content: [{ type: 'text', text: id }] }));
  const messages = [{ role: 'assistant', content: calls }, ...results, { role: 'user', content: 'The last' }];
  const bench = await openWorkbench({ prepare: (places) => writeSession(places, 'long', messages) });
  t.after(bench.close);
  await bench.page.goto(bench.url + 'sessions/long');
  await bench.press('400 searches');
  const cards = bench.page.getByRole('group', { name: 'List' });
  await cards.first().waitFor();
  await becomes(() => cards.filter({ hasText: '1 line' }).count(), calls.length);
  assert.deepEqual(bench.faults, []);
});

test('what was sent when the server died comes back, and what follows shows once', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, ask, see, say, message } = bench;
  let connects = Promise.resolve();
  await page.routeWebSocket(/stream/, async (socket) => {
    await connects;
    socket.connectToServer();
  });
  await ask('/script', { parts: [{ say: 'This takes long. '.repeat(9) }, { silence: true }] });
  // The list of those at work was read before, and comes late.
  let isEarly = true;
  const letGo = await hold(page, '**/api/agent/running', () => isEarly);
  await bench.begin('How long is it?');
  await see('This takes long.');
  isEarly = false;
  const late = page.waitForResponse('**/api/agent/running');
  letGo();
  await (await late).finished();
  await say('Use metres');
  await page.getByRole('group', { name: 'Waiting to be read' }).getByText('Use metres').waitFor();
  await bench.stop('SIGKILL');
  await see('The connection to corvid is lost.');
  await bench.chooseModel('b-model');
  await page.getByRole('alert').waitFor();
  await page.getByRole('button', { name: 'Model: a-model' }).waitFor(); // nobody has taken the other one
  await bench.restart();
  await page.getByRole('alert').waitFor({ state: 'detached' });
  await page.getByRole('group', { name: 'Waiting to be read' }).waitFor({ state: 'detached' });
  await page.waitForFunction(() => document.querySelector('textarea').value === 'Use metres');
  await answer('Two metres.');
  await message.press('Enter');
  await see('Two metres.');
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' });
  assert.match(await page.getByRole('log').innerText(), /This takes long[^]*Use metres[^]*Two metres/);

  let connect;
  connects = new Promise((resolve) => (connect = resolve));
  await bench.stop();
  await see('The connection to corvid is lost.');
  await bench.restart();
  await answer('Yes, I am.');
  await say('Are you back?');
  while ((await bench.requests()).length < 3);
  connect();
  await see('Yes, I am.');
  await page.getByText('The connection to corvid is lost.').waitFor({ state: 'detached' });
  await page.locator('.sending').waitFor({ state: 'detached' });
  await becomes(() => page.getByRole('log').getByText('Are you back?').count(), 1);
  assert.deepEqual(bench.faults, []);
});

test('a line that falls silent is noticed, and the answer goes on over a new one', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see } = bench;
  let isDead = false;
  await page.routeWebSocket(/stream/, (socket) => {
    const wasDead = isDead;
    const server = socket.connectToServer();
    const pass = (to) => (message) => !isDead && !wasDead && to.send(message);
    socket.onMessage(pass(server));
    server.onMessage(pass(socket));
  });
  await ask('/script', [
    { parts: [{ say: 'I look at it first.' }, { call: 'bash', arguments: { command: 'true' } }] },
    { parts: [{ say: 'It begins here' }, { wait: 'silent' }, { more: ' and ends there.' }] },
  ]);
  await page.clock.install();
  await bench.begin('Tell me');
  await see('It begins here');
  // It doesn't wait for the end of the run.
  await page.getByRole('button', { name: 'Context 1' }).waitFor();

  isDead = true;
  await ask('/open/silent');
  await page.clock.pauseAt(await page.evaluate(() => Date.now() + 1000)); // from here on, no machine is too slow
  await page.clock.runFor(13_000);
  await see('The connection to corvid is lost.');
  isDead = false;
  await page.clock.runFor(5000);
  await page.getByRole('log').getByText('It begins here and ends there.').waitFor();
  await page.getByText('The connection to corvid is lost.').waitFor({ state: 'detached' });
  assert.deepEqual(bench.faults, []);
});

test('a picture goes out again when nothing of it gets through', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, see, say } = bench;
  await page.clock.install();
  await bench.begin('Hello', 'Good morning.');
  let isStuck = false;
  await page.route('**/api/agent/*', (route) => {
    if (isStuck || !isCommand(route.request(), 'prompt')) return route.fallback();
    isStuck = true; // without an answer
  });
  const file = { name: 'large.png', mimeType: 'image/png', buffer: Buffer.alloc(1_000_000) };
  await page.locator('input[type=file]').setInputFiles(file);
  await page.getByRole('button', { name: 'Remove' }).waitFor();
  await answer('It is black.');
  await say('What is this?');
  await becomes(() => isStuck, true);
  await page.clock.runFor(70_000);
  await see('It is black.');
  assert.deepEqual(bench.faults, []);
});

test('a growing reply goes on, also when the line breaks again before all of it has come', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see } = bench;
  const lines = [];
  await page.routeWebSocket(/stream/, (socket) => {
    const server = socket.connectToServer();
    const line = { socket, follows: false, asksAnew: false };
    const isSecond = lines.push(line) === 2;
    socket.onMessage((message) => {
      line.asksAnew ||= isSecond && message.includes('"unsub"');
      if (!line.asksAnew) server.send(message);
    });
    server.onMessage((message) => {
      socket.send(message);
      line.follows ||= /"sub_ok".*"agent:/.test(message);
      if (line.asksAnew && message.includes('"data":[')) void socket.close();
    });
  });
  const waits = ['followed', 'broken', 'asked', 'again', 'seen'];
  await ask('/script', { parts: [{ say: 'It begins' }, ...waits.flatMap((wait) => [{ wait }, { more: ` ${wait}` }])] });
  await bench.begin('Tell me');
  await see('It begins');
  await ask('/open/followed');
  await see('It begins followed');
  await lines[0].socket.close();
  await becomes(() => lines[1]?.follows, true);
  await ask('/open/broken');
  await becomes(() => lines[1].asksAnew, true);
  await ask('/open/asked');
  await becomes(() => lines[2]?.follows, true);
  await ask('/open/again');
  await see('It begins followed broken asked again');
  await ask('/open/seen');
  assert.deepEqual(bench.faults, []);
});

test('every tab shows the branch that the next message follows', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, ask, see, say, press } = bench;
  const article = (role, text) => page.getByRole('article', { name: role }).filter({ hasText: text });
  await bench.begin('Which colour?', 'It is red.');
  await say('Which shape?', 'It is round.');

  const tab = await page.context().newPage();
  await tab.goto(page.url());
  await tab.getByText('It is round.').waitFor();
  await ask('/script', { parts: [{ say: 'It is small. '.repeat(9) }, { wait: 'seen' }] });
  await article('You', 'Which shape?').getByRole('button', { name: 'Edit' }).click();
  await page.getByRole('textbox', { name: 'Edit' }).fill('Which size?');
  await page.getByRole('textbox', { name: 'Edit' }).press('Enter');
  await tab.getByText('It is small.').waitFor();
  await tab.getByText('It is round.').waitFor({ state: 'detached' });
  await ask('/open/seen');
  await page.getByText('Working…').waitFor({ state: 'detached' });

  await page.bringToFront(); // or it draws once a second
  const letGo = await hold(page, '**/context?*', (request) => request.url().includes('leafId'));
  const asked = page.waitForRequest(/leafId/);
  const late = page.waitForResponse(/leafId/);
  await article('Agent', 'It is red.').getByRole('button', { name: 'Go on from here' }).click();
  await asked;
  await press('Back to the newest');
  letGo();
  await (await late).finished();
  await page.evaluate(() => new Promise(requestAnimationFrame));
  await see('It is small.');

  // Models link to headings, which are no entries.
  await tab.bringToFront();
  await tab.goto(`${page.url()}#size`);
  const showEntry = await hold(tab, '**/context?*', (request) => request.url().includes('leafId'));
  await tab.reload();
  await tab.getByText('It is small.').waitFor();
  await answer('It is heavy.');
  await tab.getByRole('textbox', { name: 'Message' }).fill('Which weight?');
  await tab.getByRole('textbox', { name: 'Message' }).press('Enter');
  await tab.getByRole('log').getByText('It is heavy.').waitFor();
  await page.getByRole('textbox', { name: 'Message' }).press('ArrowUp');
  await becomes(() => page.getByRole('textbox', { name: 'Message' }).inputValue(), 'Which weight?');
  showEntry();
  assert.deepEqual(bench.faults, []);
});

test('Escape stops the agent only where it means nothing else', async (t) => {
  const usual = { defaultProvider: 'scripted', defaultModel: 'a-model' };
  const retry = { baseDelayMs: 60_000 };
  const bench = await openWorkbench({ prepare: ({ keep }) => keep('settings.json', { ...usual, retry }) });
  t.after(bench.close);
  const { page, ask, see, say, press, message } = bench;
  let stops = 0;
  page.on('request', (request) => (stops += isCommand(request, 'abort')));
  await ask('/script', { parts: [{ say: 'This takes long. '.repeat(9) }, { silence: true }] });
  await bench.begin('Go');
  await see('This takes long.');
  await message.dispatchEvent('keydown', { key: 'Escape', isComposing: true });
  await press('Actions');
  await press('Delete');
  await page.getByRole('alertdialog').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
  assert.equal(stops, 0, 'The list of sessions has the keyboard');
  await message.press('Escape');
  await see('Stopped.');
  assert.equal(stops, 1);

  await ask('/script', { status: 529, body: '{"error":{"message":"Overloaded"}}' });
  await say('Go on');
  await see('Next try');
  await page.keyboard.press('Escape');
  await page.getByRole('article', { name: 'Agent' }).getByText('Overloaded').waitFor();
  await page.getByRole('alert').filter({ hasText: 'Overloaded' }).waitFor({ state: 'detached' });
  assert.deepEqual(bench.faults, []);
});

test('who goes elsewhere while a session begins stays there, and the first message arrives', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, see, say } = bench;
  const session = (title) => page.getByRole('navigation', { name: 'Sessions' }).getByRole('link', { name: title });
  await bench.begin('Which colour?', 'It is red.');
  const before = page.url();
  await page.getByRole('link', { name: 'New session', exact: true }).click();
  await page.getByLabel('Folder').fill(bench.project);
  const letGo = await hold(page, '**/api/agent/new', () => true);
  await answer('It is round.');
  await say('Which shape?');
  await session('Which colour?').click();
  await see('It is red.');
  letGo();
  await session('Which shape?').waitFor();
  assert.equal(page.url(), before);
  await session('Which shape?').click();
  await see('It is round.');
  assert.deepEqual(bench.faults, []);
});

test('a first message counts once, though the page is reloaded on its way', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, see, message } = bench;
  await hold(page, '**/api/agent/*', (request) => isCommand(request, 'prompt'));
  await answer('It is red.');
  await bench.begin('Which colour?');
  while ((await bench.requests()).length < 1);
  await page.reload();
  await page.getByRole('log').getByText('It is red.').waitFor();
  await becomes(() => message.inputValue(), '');
  await page.getByRole('link', { name: 'New session', exact: true }).click();
  await page.getByLabel('Folder').waitFor();
  await becomes(() => message.inputValue(), '');
  assert.deepEqual(bench.faults, []);
});

test('each first message runs in the project that was chosen when it was sent', async (t) => {
  const bench = await openWorkbench({ prepare: ({ project }) => ['a', 'b'].forEach((name) => mkdirSync(join(project, name))) });
  t.after(bench.close);
  const { page, ask, see, say, message } = bench;
  const folder = page.getByLabel('Folder');
  await page.goto(bench.url);
  const letGo = await hold(page, '**/api/agent/new', () => true);
  await ask('/script', Array(3).fill({ parts: [{ say: 'Done.' }] }));
  await folder.fill(join(bench.project, 'a'));
  await say('First');
  await say('It goes on');
  await folder.fill(join(bench.project, 'b'));
  await say('Second');
  await message.fill('And');
  letGo();
  await see('Done.');
  await becomes(() => message.inputValue(), 'And');
  const read = async (path) => (await page.request.get(`${bench.url}api/sessions${path}`)).json();
  const said = async ({ id, cwd }) => {
    const { context } = await read(`/${id}/context`);
    return [cwd.at(-1), ...context.messages.filter(({ role }) => role === 'user').map(({ content }) => content)];
  };
  const begun = async () => (await Promise.all((await read('')).sessions.map(said))).sort();
  await becomes(begun, [['a', 'First', 'It goes on'], ['b', 'Second']]);

  // Whoever types on while the page moves to the conversation loses no letter.
  const letters = 'abcdefghijklmnopqrstuvwxyz'.repeat(2);
  await page.getByRole('link', { name: 'New session', exact: true }).click();
  await say('Third');
  await page.keyboard.type(letters, { delay: 10 });
  await page.waitForURL(/sessions/);
  await becomes(() => message.inputValue(), letters);
  assert.deepEqual(bench.faults, []);
});

test('what is typed into a terminal arrives once, in its own shell and in the size of its page', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, project, press } = bench;
  let left = Infinity;
  let breaks = 0;
  await page.routeWebSocket(/stream/, (socket) => {
    const server = socket.connectToServer();
    socket.onMessage((text) => {
      if (left-- > 0) return server.send(text);
      // It breaks before the server has this, or before its answer is back.
      if (breaks++ % 2) server.send(text);
      left = 9;
      socket.close();
    });
  });
  const written = (name) => existsSync(join(project, name)) && readFileSync(join(project, name), 'utf8');
  await bench.begin('Hello', 'Good morning.');
  await page.keyboard.press('Alt+r');
  await page.waitForFunction(() => document.activeElement?.matches('.xterm-helper-textarea'));
  await page.keyboard.type('cat > lines\n');
  await becomes(() => written('lines'), ''); // the shell reads Enter in another way
  left = 0;
  const lines = Array.from({ length: 20 }, (_, i) => `The bird ${i} is ${i * 7919} mm long.\n`).join('');
  await page.keyboard.type(lines);
  await page.keyboard.press('Control+d');
  await page.keyboard.type('echo > done\n');
  await becomes(() => written('done'), '\n');
  assert.equal(written('lines'), lines);
  assert(breaks > 1);
  left = Infinity;

  const device = { viewport: { width: 360, height: 740 }, hasTouch: true, isMobile: true, locale: 'en' };
  const phone = await (await page.context().browser().newContext(device)).newPage();
  await phone.goto(page.url());
  await phone.getByRole('region', { name: 'Terminal' }).getByRole('textbox').focus();
  const width = async (page, name) => {
    await page.keyboard.type(`tput cols > ${name}; echo > ${name}-done\n`);
    await becomes(() => written(`${name}-done`), '\n');
    return Number(written(name));
  };
  const narrow = await width(phone, 'narrow');
  assert(narrow < (await width(page, 'wide')));

  // Both answer what a program asks, and it gets one answer.
  await page.keyboard.type("printf '\\e[c'; echo as''ked; cat > answers\n");
  for (const shown of [page, phone]) await shown.getByText(/^asked/).waitFor();
  await page.keyboard.type('.\n');
  await becomes(() => written('answers'), '\x1b[?1;2c.\n');
  await page.keyboard.press('Control+d');

  await bench.stop();
  await page.keyboard.type('echo > wrong\n');
  await bench.restart();
  await phone.getByText('The shell has ended.').waitFor();
  await phone.getByRole('button', { name: 'New terminal' }).tap(); // it gets the place of the one before
  await phone.getByText('The shell has ended.').waitFor({ state: 'detached' });
  await page.getByText('The shell has ended.').waitFor();
  await press('New terminal');
  await page.getByText('The shell has ended.').waitFor({ state: 'detached' });
  await page.getByRole('region', { name: 'Terminal' }).getByRole('textbox').focus();
  await page.keyboard.type('echo > right\n');
  await becomes(() => written('right'), '\n');
  assert.equal(written('wrong'), false);
  assert.deepEqual(bench.faults, []);
});
