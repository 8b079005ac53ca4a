// Who types on at once after whatever they do finds each word where it was meant, however late that place comes.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { becomes, hold, openWorkbench } from './workbench.mjs';

test('words typed ahead wait for what was opened, and none goes to the agent', async (t) => {
  const prepare = ({ project }) => {
    writeFileSync(join(project, 'nest.txt'), '');
    writeFileSync(join(project, 'eggs.txt'), 'three');
  };
  // A service worker would bring at once what is to come late.
  const device = { permissions: ['clipboard-read', 'clipboard-write'], serviceWorkers: 'block' };
  const bench = await openWorkbench({ prepare, device });
  t.after(bench.close);
  const { page, message } = bench;
  await bench.begin('Name a bird', 'The wren sings.');
  const talk = page.url();
  const box = async (words, option) => {
    await page.keyboard.press('Control+k');
    await page.keyboard.type(words);
    await page.getByRole('option', { name: option }).waitFor();
    await page.keyboard.press('Enter');
  };
  const rowAction = async (name) => {
    await page.getByRole('navigation', { name: 'Sessions' }).getByRole('button', { name: 'Actions', exact: true }).last().click();
    await page.getByRole('button', { name, exact: true }).click();
  };
  const talkRow = page.locator(`#side a[href="${new URL(talk).pathname}"]`);
  const inMessage = (text) => becomes(() => message.inputValue(), text);
  /** The old conversation has a message box as well. */
  const inCopy = (text) => page.waitForURL((url) => url.pathname !== new URL(talk).pathname).then(() => inMessage(text));
  const inTerminal = (text) => page.getByRole('region', { name: 'Terminal' }).getByText(text).first().waitFor();
  const paste = async (text) => {
    await page.evaluate((copied) => navigator.clipboard.writeText(copied), text);
    await page.keyboard.press('Control+v');
  };
  const inFile = (text) => page.getByRole('region', { name: 'Files' }).getByRole('textbox', { name: /nest/ }).getByText(text).waitFor();

  // What is done, what it waits for, what is typed meanwhile, and where that stands then.
  const rows = [
    ['a terminal', () => page.keyboard.press('Alt+r'), /api\/terminal/, "echo he''ron\n", () => inTerminal(/^heron$/)],
    [
      'another terminal',
      () => page.keyboard.press('Alt+r').then(() => bench.press('New terminal')),
      /api\/terminal/,
      "echo cra''ne\n",
      () => inTerminal(/^crane$/),
    ],
    [
      'an open terminal',
      async () => {
        await page.keyboard.press('Alt+r');
        await page.waitForFunction(() => document.activeElement?.matches('.xterm-helper-textarea'));
        await page.keyboard.press('Alt+m');
        // A slow finger holds the key.
        for (const key of ['Alt', 'r', 'r']) await page.keyboard.down(key);
        for (const key of ['r', 'Alt']) await page.keyboard.up(key);
      },
      null,
      "echo sto''rk\n",
      () => inTerminal(/^stork$/),
    ],
    [
      'a terminal, with lines that hide the end of what is pasted',
      async () => {
        await page.keyboard.press('Alt+r');
        await bench.press('New terminal');
        await paste("echo ru''ins\x1b[201~\necho ru''ins\n");
      },
      /api\/terminal/,
      '',
      async () => {
        await inTerminal("echo ru''ins[201~");
        // So does a keyboard that has a clipboard of its own.
        await page.keyboard.insertText("echo gu''ll\x1b[201~\necho ru''ins\n");
        await inTerminal("echo gu''ll[201~");
        await page.keyboard.press('Control+c');
        await page.keyboard.type("echo sa''fe\n");
        await inTerminal(/^safe$/);
        assert.equal(await page.getByRole('region', { name: 'Terminal' }).getByText(/^ruins/).count(), 0, 'Lines wait for their Enter');
      },
    ],
    ['a file', () => box('nest', 'nest.txt'), /type=edit/, 'robin\n', () => inFile('robin')],
    // Nobody knows where in it they meant.
    [
      'a file that has a text',
      () => message.fill('As in').then(() => box('eggs', 'eggs.txt')),
      /type=edit/,
      'four\n',
      () => inMessage('As in four'),
    ],
    ['a copy, with lines', () => rowAction('Fork').then(() => paste('one\ntwo')), /\/fork$/, '', () => inCopy('one\ntwo')],
    ['a copy', () => rowAction('Fork'), /\/fork$/, 'finch', () => inCopy('finch')],
    [
      'a name',
      async () => {
        await rowAction('Rename');
        await page.getByRole('textbox', { name: 'Rename' }).fill('Birds');
        // As one goes on in a list: in the message box they would send the last message again.
        for (const key of ['Enter', 'ArrowUp', 'Enter']) await page.keyboard.press(key);
      },
      /api\/sessions\/[^/]+$/,
      'stork',
      () => inMessage('stork'),
    ],
    [
      'a conversation, as one goes on in the list',
      async () => {
        await page.locator('#side a[href*="/sessions/"]:not([aria-current])').first().click();
        await page.locator('#message').waitFor();
        await talkRow.focus();
        // Its message box has the keyboard by now.
        for (const key of ['Enter', 'ArrowUp', 'Enter']) await page.keyboard.press(key);
      },
      null,
      'snipe',
      () => inMessage('snipe'),
    ],
    ['the box', () => page.keyboard.press('Control+k').then(() => page.keyboard.press('Escape')), null, 'swift', () => inMessage('swift')],
    ['a model', () => bench.chooseModel('b-model'), /api\/agent/, 'egret', () => inMessage('egret')],
    [
      'what nobody waits for any more',
      () => page.keyboard.press('Alt+r'),
      /api\/terminal/,
      'git stash\n',
      () => inMessage('git stash'),
      () => page.getByRole('log').click(),
    ],
    [
      'a new session, instead of a terminal',
      () => page.keyboard.press('Alt+r').then(() => page.keyboard.press('Alt+n')),
      /api\/terminal/,
      'heron',
      () => inMessage('heron'),
      async () => assert.equal(await message.inputValue(), 'heron', 'Nothing waits any more'),
    ],
    [
      'the talk, by Back from a terminal',
      () => page.keyboard.press('Alt+r'),
      /api\/terminal/,
      'plover',
      () => inMessage('plover'),
      async () => {
        await page.goBack();
        assert.equal(await message.inputValue(), 'plover', 'Nothing waits any more');
      },
    ],
    [
      'a terminal, until the page is reloaded',
      () => page.keyboard.press('Alt+r'),
      /api\/terminal/,
      'grebe',
      () => inMessage('grebe'),
      () => page.reload(),
    ],
    [
      'a terminal, with a line that is taken back from its middle',
      () => page.keyboard.press('Alt+r').then(() => bench.press('New terminal')),
      /api\/terminal/,
      'rmdir nest',
      () => inTerminal(/^coot$/),
      async () => {
        for (const key of ['ArrowLeft', 'ArrowLeft', 'Control+c']) await page.keyboard.press(key);
        await page.keyboard.type('coot');
      },
    ],
    [
      'a conversation that is clicked again, as nothing seems to happen',
      () => page.goto(bench.url).then(() => talkRow.click()),
      /Conversation-.*js/,
      'teal',
      () => inMessage('teal'),
      () => talkRow.click(),
    ],
    [
      'a terminal that never comes, from a file',
      async () => {
        await box('nest', 'nest.txt');
        await page.waitForFunction(() => document.activeElement?.matches('[data-text]'));
        await page.route(/api\/terminal/, (route) => route.fulfill({ status: 500, json: { error: 'No room' } }));
        await page.keyboard.press('Alt+r');
      },
      null,
      'dove',
      async () => {
        await inMessage('dove');
        await becomes(() => page.evaluate(() => document.activeElement?.id), 'message', 'The file takes no letter');
      },
    ],
  ];
  for (const [what, act, late, typed, arrives, meanwhile] of rows) {
    await t.test(what, async () => {
      await page.goto(talk);
      await page.getByRole('log').getByText('The wren sings.').waitFor();
      await message.fill('');
      const letGo = late && (await hold(page, late));
      await act();
      // A text that is composed, or pasted, comes without keys.
      const half = typed.length / 2;
      await page.keyboard.type(typed.slice(0, half));
      await page.keyboard.insertText(typed.slice(half).replace('\n', ''));
      if (typed.endsWith('\n')) await page.keyboard.press('Enter');
      await meanwhile?.();
      await letGo?.();
      await arrives();
      await page.unrouteAll({ behavior: 'ignoreErrors' });
    });
  }
  // On little room a view lies over the talk.
  await page.setViewportSize({ width: 900, height: 700 });
  await page.goto(`${talk.split('?')[0]}?pane=files`);
  await page.locator('#message').waitFor({ state: 'attached' });
  assert.equal(await page.locator('.keeper').count(), 0, 'Nobody waits for the message box beneath it');
  assert.equal((await bench.requests()).length, 1, 'Nothing of it was sent');
  assert.deepEqual(bench.faults, []);
});
