// The frame around the talk: what stands open, the box, the keyboard, a phone, and those who see or hear otherwise.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { test } from 'node:test';
import { becomes, openWorkbench } from './workbench.mjs';

const axe = createRequire(new URL('../../console/package.json', import.meta.url)).resolve('axe-core/axe.min.js');

test('what stands open is in the address, and each folder finds its pane as it was left', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see } = bench;
  const pane = page.getByRole('region', { name: 'Changes' });
  const session = (name) => page.getByRole('navigation', { name: 'Sessions' }).getByRole('link', { name });
  for (const name of ['wren', 'crane']) {
    await bench.begin(name, `The ${name} sings.`);
  }
  await page.keyboard.press('Alt+c');
  await pane.waitFor();
  await page.reload();
  await pane.waitFor();
  await session('wren').click();
  await see('The wren sings.');
  await pane.waitFor();
  await page.keyboard.press('Alt+c');
  await pane.waitFor({ state: 'detached' });
  await page.goBack();
  await pane.waitFor();
  await page.setViewportSize({ width: 900, height: 700 }); // the pane lies over the talk now
  const hasKeys = (selector) => page.waitForFunction((name) => document.activeElement.matches(name), selector);
  await page.keyboard.press('Alt+m');
  await pane.waitFor({ state: 'detached' });
  await hasKeys('#message');
  writeFileSync(join(bench.project, 'nest.txt'), '');
  await page.setViewportSize({ width: 900, height: 400 }); // room for one view
  await page.keyboard.press('Alt+l');
  await hasKeys('[data-pane=files] *');
  await page.keyboard.press('Alt+r');
  await hasKeys('[data-pane=terminal] textarea');
  await page.keyboard.press('Alt+m');
  await hasKeys('#message');
  assert.deepEqual(bench.faults, []);
});

test('letters go to the message box, whatever was clicked before', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, message } = bench;
  await bench.answer('The wren `sings`.');
  await bench.begin('Name a bird');
  await see('sings');
  const places = [
    page.getByRole('log').getByText('sings'),
    page.getByRole('navigation', { name: 'Sessions' }).getByRole('link', { name: 'Name a bird' }), // it is open
    page.getByRole('heading', { name: 'Name a bird' }),
  ];
  const paste = (text) =>
    page.evaluate((text) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', text);
      document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    }, text);
  let typed = '';
  for (const [at, place] of places.entries()) {
    await place.click();
    await page.keyboard.type(`to ${at} `);
    typed += `to ${at} `;
    await becomes(() => message.inputValue(), typed);
    await place.click();
    await paste('pasted ');
    typed += 'pasted ';
    await becomes(() => message.inputValue(), typed);
  }
  await page.getByRole('link', { name: 'New session', exact: true }).click();
  await page.getByRole('button', { name: 'Add images' }).focus();
  await page.keyboard.type('New');
  await becomes(() => message.inputValue(), 'New');
  assert.deepEqual(bench.faults, []);
});

test('three letters and Enter lead to a session, a command and a setting', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see } = bench;
  await bench.begin('Name a bird', 'The wren sings.');
  const go = async (letters) => {
    await page.keyboard.press('Control+k');
    await page.keyboard.type(letters);
    await page.keyboard.press('Enter');
  };
  await go('prox');
  await page.getByRole('textbox', { name: 'Proxy' }).waitFor();
  await page.waitForFunction(() => document.activeElement?.getAttribute('name') === 'address');
  await go('bird');
  await see('The wren sings.');
  await go('term');
  await page.getByRole('region', { name: 'Terminal' }).waitFor();
  await page.keyboard.press('Alt+m');
  await page.keyboard.press('Control+k');
  const isLeftToBrowser = await page.evaluate(() =>
    document.activeElement.dispatchEvent(new KeyboardEvent('keydown', { key: 'k', ctrlKey: true, bubbles: true, cancelable: true })),
  );
  assert.equal(isLeftToBrowser, false, 'What is typed behind the second one goes to no search engine');
  assert.deepEqual(bench.faults, []);
});

test('the talk is one stop for the keyboard, and words are found where nothing is drawn', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, say, message } = bench;
  const focused = () => page.evaluate(() => document.activeElement?.textContent.trim() ?? '');
  await bench.answer('The needle lies here.' + '\n\nHay.'.repeat(200));
  await bench.begin('Where is it?');
  await see('The needle lies here.');
  await see(/^Context \d/); // the page follows the agent
  for (const name of ['wren', 'crane']) {
    await bench.answer(`The ${name} sings.` + '\n\nIt sings.'.repeat(60));
    await say(name);
    await see(`The ${name} sings.`);
  }
  await page.getByText('Working…').waitFor({ state: 'detached' });
  await message.press('Shift+Tab');
  await page.waitForFunction(() => document.activeElement?.textContent.includes('The crane sings.'));
  await page.keyboard.press('Tab');
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'message');
  await message.press('PageUp');
  await page.getByRole('button', { name: 'Go to the end' }).waitFor();
  await message.press('Alt+ArrowUp');
  await becomes(() => message.inputValue(), '', 'It goes to an earlier message, and brings none back');

  await page.keyboard.press('Control+f');
  await page.keyboard.type('needle');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => {
    const [range] = CSS.highlights.get('chosen') ?? [];
    const top = range?.getBoundingClientRect().top ?? -1;
    return String(range) === 'needle' && top > 0 && top < innerHeight;
  });
  await page.keyboard.press('Escape');
  assert.equal(await focused(), '', 'The message box has the keyboard again');
  assert.deepEqual(bench.faults, []);
});

test('on a phone Enter begins a line, and nothing lies where nobody sees it', async (t) => {
  const bench = await openWorkbench({ device: { viewport: { width: 360, height: 740 }, hasTouch: true, isMobile: true } });
  t.after(bench.close);
  const { page, see, press, message } = bench;
  await bench.answer('Good.');
  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(bench.project);
  // A double tap takes one picture away, though phones don't count taps.
  const pictures = ['a.png', 'b.png'].map((name) => ({ name, mimeType: 'image/png', buffer: Buffer.from(name) }));
  const attached = page.getByRole('button', { name: 'Remove' });
  await page.locator('input[type=file]').setInputFiles(pictures);
  await becomes(() => attached.count(), 2);
  await page.evaluate(async () => {
    for (let half = 0; half < 2; half++) {
      const picture = document.querySelector('[aria-label=Remove]');
      picture.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }));
      await new Promise((resolve) => setTimeout(resolve));
    }
  });
  await attached.tap();
  await becomes(() => attached.count(), 0);
  await message.fill('One');
  await message.press('Enter');
  await message.pressSequentially('Two');
  await press('Send');
  await see('Good.');
  assert.match(JSON.stringify((await bench.requests()).at(-1).body.messages.at(-1)), /One\\nTwo/);
  const address = page.url();
  await page.getByRole('article', { name: 'Agent' }).getByRole('button', { name: 'Actions' }).tap();
  await page.getByRole('button', { name: 'New session from here' }).waitFor();
  assert.equal(page.url(), address);
  // The message box gets smaller when it is left, and what stands above it moves.
  await bench.ask('/script', { parts: [{ say: 'Busy.' }, { wait: 'told' }] });
  await message.fill('Three');
  await press('Send');
  await see('Busy.');
  await message.fill('Four');
  await press('Steer');
  await message.tap();
  const takeBack = page.getByRole('button', { name: 'Take back' });
  await takeBack.tap();
  await takeBack.waitFor({ state: 'detached' });
  await becomes(() => message.inputValue(), 'Four');
  await bench.ask('/open/told');
  await page.getByText('Working…').waitFor({ state: 'detached' });
  await page.setViewportSize({ width: 280, height: 740 });
  await message.tap();
  await press('Show all');
  await page.getByRole('button', { name: 'Context' }).tap();
  await page.getByRole('button', { name: 'Summarise earlier messages' }).tap({ trial: true });
  await page.keyboard.press('Escape');
  await page.setViewportSize({ width: 360, height: 740 });
  const [talk] = page.url().split('?');
  await press('Show sessions');
  await message.focus();
  assert.notEqual(await page.evaluate(() => document.activeElement?.id), 'message', 'It lies beneath the sessions');
  await page.goBack();
  await message.tap();
  assert.equal(page.url(), talk);
  // What is chosen in the box lies beneath nothing.
  await press('Show sessions');
  await press('Search');
  await page.getByRole('option', { name: 'Changes' }).tap();
  await page.getByRole('region', { name: 'Changes' }).tap({ trial: true });
  // A phone's keyboard sends letters without keys.
  await press('Terminal');
  const terminal = page.getByRole('region', { name: 'Terminal' });
  await terminal.getByRole('textbox').focus();
  await page.keyboard.type("echo rea''dy; cat\n");
  await terminal.getByText('ready').waitFor();
  await terminal.getByRole('button', { name: 'Ctrl' }).tap();
  await page.keyboard.insertText('c');
  await terminal.getByText('^C').waitFor();
  assert.deepEqual(bench.faults, []);
});

test('what is typed while a message is on its way stays, and a refused one comes back before it', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, see, message } = bench;
  await bench.begin('Hello', 'Good morning.');
  await page.getByText('Working…').waitFor({ state: 'detached' });
  let refuse;
  const gate = new Promise((resolve) => (refuse = resolve));
  await page.route('**/api/agent/*', async (route) => {
    if (route.request().postDataJSON()?.type !== 'prompt') return route.fallback();
    await gate;
    await route.fulfill({ status: 500, json: { error: 'No room' } });
  });
  await message.fill('First');
  await message.press('Enter');
  await page.keyboard.type('Second');
  await becomes(() => message.inputValue(), 'Second');
  refuse();
  await see('No room');
  await becomes(() => message.inputValue(), 'First\n\nSecond');
  assert.deepEqual(bench.faults, []);
});

test('a skill is taken by its name, however fast somebody types it', async (t) => {
  const prepare = ({ agent }) => {
    for (const name of ['alpha', 'zeta']) {
      mkdirSync(join(agent, 'skills', name), { recursive: true });
      writeFileSync(join(agent, 'skills', name, 'SKILL.md'), `---\nname: ${name}\ndescription: It is ${name}.\n---\n`);
    }
  };
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, message } = bench;
  await bench.begin('Hello', 'Good morning.');
  await page.keyboard.type('/');
  await page.getByRole('option', { name: '/alpha' }).waitFor();
  await page.route('**/api/skills?*', () => {}); // from now on no answer comes in time
  await page.keyboard.type('zeta');
  await page.keyboard.press('Enter');
  await becomes(async () => /\w+(?=\/SKILL)/.exec(await message.inputValue())?.[0], 'zeta');
  assert.deepEqual(bench.faults, []);
});

test('screen readers and weak eyes find nothing amiss in any view', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see } = bench;
  const found = [];
  const look = async (view) => {
    await page.evaluate(readFileSync(axe, 'utf8'));
    for (const colorScheme of ['light', 'dark'])
      for (const width of [1440, 360]) {
        await page.emulateMedia({ colorScheme });
        await page.setViewportSize({ width, height: 800 });
        const violations = await page.evaluate(async () => (await globalThis.axe.run()).violations);
        found.push(...violations.map(({ id, nodes }) => `${view}, ${colorScheme}, ${width}: ${id} ${nodes[0].html}`));
      }
    await page.setViewportSize({ width: 1440, height: 800 });
  };
  await ask('/script', [
    { parts: [{ say: 'I **look**.' }, { call: 'bash', arguments: { command: 'false' } }] },
    { parts: [{ say: `| a | b |\n|---|---|\n| 1 | ${'wide'.repeat(60)} |\n\n- [x] done in \`src/a.ts\`` }] },
  ]);
  await bench.begin('Look at it');
  await see('done in');
  await look('talk');
  const git = (...options) => execFileSync('git', ['-C', bench.project, '-c', 'user.name=A', '-c', 'user.email=a@b', ...options]);
  git('init', '-q');
  writeFileSync(join(bench.project, 'new.ts'), "export const a = 1; // one\nconst b = 'one';\n");
  git('add', '.');
  git('commit', '-qm', 'Begin');
  writeFileSync(join(bench.project, 'new.ts'), "import const a = 2; // two\nconst b = 'two';\n");
  await page.keyboard.press('Alt+c');
  await page.getByRole('textbox', { name: /new.ts/ }).getByText('// two').waitFor();
  await look('changes');
  await page.keyboard.press('Alt+l');
  await page.getByRole('region', { name: 'Files' }).getByRole('button', { name: 'new.ts' }).click();
  await page.getByRole('textbox', { name: /new.ts/ }).waitFor();
  await page.keyboard.press('Alt+r');
  await page.getByRole('textbox', { name: 'Terminal input' }).waitFor();
  await look('files and terminal');
  await page.keyboard.press('Control+k');
  await look('box');
  for (const path of ['', 'settings/appearance', 'settings/models', 'settings/agent', 'settings/servers', 'settings/project']) {
    await page.goto(bench.url + path);
    await page.getByRole('heading', { level: 1 }).waitFor();
    await look(path || 'start');
  }
  assert.deepEqual(found, []);
  assert.deepEqual(bench.faults, []);
});

test('every view opens in all three languages', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, url } = bench;
  await bench.begin('Hello', 'Good morning.');
  const talk = page.url();
  const sections = ['appearance', 'models', 'agent', 'servers', 'project'];
  const languages = {
    en: [['Changes', 'Files', 'Terminal'], 'Models', ['Appearance', 'Models', 'Agent', 'Servers and skills', 'This project']],
    'zh-CN': [['更改', '文件', '终端'], '模型', ['外观', '模型', '智能体', '服务器和技能', '此项目']],
    'zh-TW': [['變更', '檔案', '終端機'], '模型', ['外觀', '模型', '代理程式', '伺服器和技能', '此專案']],
  };
  for (const [language, [panes, word, headings]] of Object.entries(languages)) {
    await page.evaluate((name) => localStorage.setItem('nimbo-locale', name), language);
    for (const [index, open] of ['pane=changes', 'pane=files', 'drawer=terminal'].entries()) {
      await page.goto(`${talk}?${open}`);
      await page.getByRole('region', { name: panes[index], exact: true }).waitFor();
    }
    await page.keyboard.press('Control+k');
    await page.keyboard.type(word);
    await page.getByRole('option').first().waitFor();
    for (const [index, section] of sections.entries()) {
      await page.goto(`${url}settings/${section}`);
      await page.getByRole('heading', { name: headings[index], level: 1, exact: true }).waitFor();
      await page.locator('section:not([aria-busy=true]) h2').first().waitFor();
    }
  }
  // What fails while it is shown is reported.
  assert.deepEqual(bench.faults, []);
});

test('on a Mac Option types, and a page of a plain address can copy', async (t) => {
  const bench = await openWorkbench({ device: { locale: 'de' } });
  t.after(bench.close);
  const { page, message } = bench;
  await page.addInitScript(() => {
    Object.defineProperty(navigator, 'platform', { value: 'MacIntel' });
    Object.defineProperty(navigator, 'clipboard', { value: undefined });
  });
  await bench.begin('Hello', 'Guten Morgen.');
  await message.press('Alt+l');
  await message.press('Alt+n');
  await becomes(() => page.getByRole('region', { name: 'Files' }).count(), 0);
  await page.getByRole('article').last().getByRole('button', { name: 'Copy' }).press('Enter');
  await message.press('Control+v');
  await becomes(() => message.inputValue(), 'Guten Morgen.');
  await message.press('Control+Alt+l');
  await page.getByRole('region', { name: 'Files' }).waitFor();
  assert.match(await page.getByRole('button', { name: 'Files' }).first().getAttribute('title'), /Control\+Option\+L/);
  await page.keyboard.press('Control+k');
  await page.keyboard.type('Hello');
  assert.match(await page.getByRole('option').first().innerText(), /\d\d:\d\d$/); // no "PM" for a German browser
  assert.deepEqual(bench.faults, []);
});
