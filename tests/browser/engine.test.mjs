// Sessions of the external engine in the console. A scripted program stands in for it.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { becomes, holdFirst, openWorkbench, programPath } from './workbench.mjs';

test('what an extension of the engine asks is answered on the page, also after a reload', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'corvid-engine-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const script = join(folder, 'script.json');
  const steps = [
    { answer: {} },
    { ask: { method: 'confirm', title: 'Delete it?' } },
    { ask: { method: 'confirm', title: 'The database too?' } },
    { ask: { method: 'input', title: 'Which name?' } },
    { say: 'It is done.' },
  ];
  const command = [{ ask: { method: 'confirm', title: 'All of it?' } }, { answer: { data: { disposition: 'handled' } } }];
  const death = [{ answer: {} }, { say: 'I begin' }, { wait: 'end' }, { exit: 3 }];
  const rows = [steps, command, death].map((row) => ({ at: 'prompt', do: row }));
  writeFileSync(script, JSON.stringify(rows));
  const bench = await openWorkbench({
    environment: { CORVID_NIMBO_CLI: programPath('scripted-engine'), ENGINE_SCRIPT: script },
  });
  t.after(bench.close);
  const { page, see } = bench;

  await page.goto(bench.url + 'settings/agent');
  await page.getByLabel('New sessions run in').selectOption('the external nimbo program');
  await bench.begin('Clean up.');
  await page.getByRole('alert').getByText('Delete it?').waitFor();
  await page.reload();
  // The second half of a double click, and a second Enter, come before anyone has read the next question.
  await bench.message.fill('Not yet');
  await page.getByRole('form', { name: 'Delete it?' }).getByRole('button', { name: 'Yes' }).press('Enter');
  const next = page.getByRole('form', { name: 'The database too?' });
  const { x, y } = await next.getByRole('button', { name: 'Yes' }).boundingBox();
  await page.keyboard.press('Enter');
  await page.mouse.move(x + 5, y + 5);
  for (const half of ['down', 'up']) await page.mouse[half]({ clickCount: 2 });
  await next.getByRole('button', { name: 'No' }).click();
  assert.equal(await bench.message.inputValue(), 'Not yet');
  await bench.message.fill('');
  const field = (one) => one.getByRole('textbox', { name: 'Which name?' });
  // Who is writing an answer when another page gives one sends the rest of it to nobody.
  const other = await page.context().newPage();
  await other.goto(page.url());
  await field(other).pressSequentially('a se');
  await field(page).fill('new');
  await field(page).press('Enter');
  await other.getByText('This question is closed.').waitFor();
  await other.keyboard.type('cret');
  await other.keyboard.press('Enter');
  await field(other).waitFor({ state: 'detached' });
  assert.equal(await other.getByRole('textbox', { name: 'Message' }).inputValue(), '');
  assert.equal(await other.getByText('cret').count(), 0);
  await other.close();
  await see('It is done.');
  await becomes(() => page.getByRole('form').count(), 0);

  // Nothing else comes of a command that an extension carries out.
  await bench.say('/tidy up');
  await see('/tidy up');
  await page.getByRole('form', { name: 'All of it?' }).getByRole('button', { name: 'Yes' }).click();
  await page.getByText('/tidy up').waitFor({ state: 'detached' });

  // What the page hears of who works may be older than what it knows.
  const heard = await holdFirst(page, 'GET', '**/api/agent/running', { answer: true });
  await heard.arrived;
  await bench.say('Once more.');
  await see('I begin');
  await Promise.all([page.waitForResponse('**/api/agent/running'), heard.release()]);
  await bench.say('And then?');
  await page.getByRole('group', { name: 'Waiting to be read' }).waitFor();
  writeFileSync(join(folder, 'end'), '');
  await page.waitForFunction(() => document.querySelector('textarea').value === 'And then?');
  await see('The agent does not remember this part.');
  assert.deepEqual(bench.faults, []);
});
