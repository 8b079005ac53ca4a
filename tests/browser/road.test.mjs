// A person's way through the console, in a real browser, against the real program and a scripted model.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openWorkbench } from './workbench.mjs';

test('a folder, a prompt, a tool, a stop, a restart and a reload', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, project, faults, ask, see, say } = bench;

  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(project);
  const live = '<img src=x onerror="throw Error(1)">';
  await ask('/script', [
    {
      parts: [
        { say: `A **note** with this text in it: ${live}, and more` },
        { wait: 'half' },
        { more: ' follows.' },
        { call: 'write', arguments: { path: 'note.txt', content: 'first\nsecond\n' } },
      ],
    },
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
  await page.reload();
  await see('This takes long');
  await page.keyboard.press('Escape');
  await see('Stopped.');

  await bench.stop();
  await see('The connection to corvid is lost.');
  await bench.restart();
  await page.getByText('The connection to corvid is lost.').waitFor({ state: 'detached' });
  await ask('/script', { parts: [{ say: 'Here I am.' }] });
  await say('Are you back?');
  await see('Here I am.');

  await page.reload();
  await see('It is written.');
  await see('Here I am.');
  assert.deepEqual(faults, []);
});

test('back to an earlier message, and from branch to branch', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say } = bench;
  const answer = (text) => ask('/script', { parts: [{ say: text }] });
  const message = (role, text) => page.getByRole('article', { name: role }).filter({ hasText: text });
  const texts = async () => (await page.getByRole('article').allInnerTexts()).map((text) => text.trim());

  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(bench.project);
  await answer('It is red.');
  await say('Which colour?');
  await see('It is red.');
  await answer('It is round.');
  await say('Which shape?');
  await see('It is round.');

  await message('You', 'Which shape?').getByRole('button', { name: 'Edit' }).click();
  await answer('It is small.');
  await page.getByRole('textbox', { name: 'Edit' }).fill('Which size?');
  await page.getByRole('textbox', { name: 'Edit' }).press('Enter');
  await see('It is small.');
  await page.getByRole('button', { name: 'Previous branch' }).click();
  await see('It is round.');
  assert.deepEqual(await texts(), ['Which colour?', 'It is red.', 'Which shape?', 'It is round.']);

  await message('Agent', 'It is red.').getByRole('button', { name: 'Go on from here' }).click();
  await message('Agent', 'It is round.').waitFor({ state: 'detached' });
  await answer('It is heavy.');
  await say('Which weight?');
  await see('It is heavy.');
  await see('3 of 3');
  assert.deepEqual(await texts(), ['Which colour?', 'It is red.', 'Which weight?', 'It is heavy.']);
  const { messages } = (await bench.requests()).at(-1).body;
  assert.equal(messages.length, 3, 'The model reads the branch, and nothing else');
  assert.deepEqual(bench.faults, []);
});

test('other tools, a message taken back, and a program that dies in the middle of an answer', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see, say } = bench;
  const box = page.getByRole('textbox', { name: 'Message' });

  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(bench.project);
  await ask('/script', { parts: [{ say: 'Good morning.' }] });
  await say('Hello');
  await see('Good morning.');
  await page.getByRole('button', { name: 'Tools' }).click();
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
  await page.getByRole('button', { name: 'Take back' }).click();
  await page.getByRole('button', { name: 'Take back' }).waitFor({ state: 'detached' });
  assert.equal(await box.inputValue(), 'And be quick');

  await bench.stop('SIGKILL');
  await see('The connection to corvid is lost.');
  await bench.restart();
  await see('Interrupted. The agent does not remember this part.');
  await page.getByText('This is said').waitFor();
  assert.equal(await box.inputValue(), 'And be quick');
  await ask('/script', { parts: [{ say: 'Here is the rest.' }] });
  await page.getByRole('button', { name: 'Go on', exact: true }).click();
  await see('Here is the rest.');
  assert.deepEqual(bench.faults, []);
});
