// Somebody has the console open twice, as at a desk and on a phone. What is done on one page shows on the other before
// its first click, and takes neither its draft nor its place.
import assert from 'node:assert/strict';
import { existsSync, rmSync } from 'node:fs';
import { test } from 'node:test';
import { becomes, openWorkbench } from './workbench.mjs';

/** Of another browser, which shares nothing but the server. */
async function openOther({ page }, address) {
  const context = await page.context().browser().newContext({ locale: 'en' });
  const other = await context.newPage();
  await other.goto(address);
  return other;
}

const place = (page) =>
  page.evaluate(() => {
    const { activeElement } = document;
    return [activeElement.id || activeElement.getAttribute('aria-label'), activeElement.value];
  });

/** Somebody comes back to the page, and touches nothing in it. */
const returnTo = (page) => page.evaluate(() => void dispatchEvent(new Event('focus')));

test('a conversation stands on both pages as it was left on either', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, answer, ask, say, see, press } = bench;
  const send = (path, data, method = 'POST') => page.request.fetch(bench.url + path, { method, data });
  await bench.begin('Which colour?', 'It is red.');
  const other = await openOther(bench, page.url());
  await other.getByText('It is red.').waitFor();
  const message = other.getByRole('textbox', { name: 'Message' });
  await message.fill('Half a sentence');

  const bash = (one) => one.getByRole('checkbox', { name: 'bash' });
  const news = other.getByText('The tools or instructions have changed.');
  const session = page.url().split('/').at(-1);
  const rows = [
    [() => bench.chooseModel('b-model'), () => other.getByRole('button', { name: 'Model: b-model' }).count(), 1],
    [() => send('api/mcp', { action: 'add', scope: 'global', name: 'birds', server: { command: 'true' } }), () => news.count(), 1],
    [() => press('Use the new ones'), () => news.count(), 0],
    [() => send(`api/sessions/${session}`, { name: 'Colours' }, 'PATCH'), () => other.getByRole('link', { name: 'Colours' }).count(), 1],
  ];
  for (const [act, read, expected] of rows) {
    await act();
    await becomes(read, expected, `${act}`);
    assert.deepEqual(await place(other), ['message', 'Half a sentence'], `${act}`);
  }

  // Both menus are open: what was switched off on one stays off when the other switches something else.
  for (const one of [page, other]) {
    await one.getByRole('button', { name: 'Tools', exact: true }).click();
    await bash(one).waitFor();
  }
  await bash(page).click();
  await becomes(() => bash(other).isChecked(), false);
  await other.getByRole('checkbox', { name: 'write' }).click();
  await becomes(() => page.getByRole('checkbox', { name: 'write' }).isChecked(), false);
  assert.equal(await bash(page).isChecked(), false);
  for (const one of [page, other]) await one.keyboard.press('Escape');

  // Both change the same message.
  for (const one of [page, other]) {
    await one.getByRole('article', { name: 'You' }).hover();
    await one.getByRole('button', { name: 'Edit' }).click();
    await one.getByRole('textbox', { name: 'Edit' }).fill(one === page ? 'Which size?' : 'Which shape');
  }
  // In another tab of the same browser it has the same words, which are sent only once.
  const tab = await page.context().newPage();
  await tab.goto(page.url());
  await tab.getByRole('article', { name: 'You' }).hover();
  await tab.getByRole('button', { name: 'Edit' }).click();
  const shared = tab.getByRole('textbox', { name: 'Edit' });
  await becomes(() => shared.inputValue(), 'Which size?');
  await answer('It is small.');
  await page.getByRole('textbox', { name: 'Edit' }).press('Enter');
  await shared.waitFor({ state: 'detached' });
  assert.equal(await tab.getByRole('textbox', { name: 'Message' }).inputValue(), '');
  await other.getByText('Your words are here now.').waitFor();
  assert.deepEqual(await place(other), ['message', 'Half a sentence\n\nWhich shape']);
  await see('It is small.');

  // What is gone isn't made anew.
  rmSync(bench.project, { recursive: true });
  const gone = other.getByText("This session's folder is gone");
  await becomes(async () => (await returnTo(other), gone.count()), 1);
  await ask('/script', [
    { parts: [{ call: 'write', arguments: { path: 'new.txt', content: 'It is back.' } }] },
    { parts: [{ say: 'There is no folder.' }] },
  ]);
  await say('Write it');
  await see('There is no folder.');
  assert(!existsSync(bench.project));
  await send(`api/sessions/${session}`, undefined, 'DELETE');
  await becomes(async () => (await returnTo(other), other.getByText('This session is gone.').count()), 1);
  assert.deepEqual(bench.faults, []);
});

test('what is stored on one page stays when an open form of the other is stored', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, press } = bench;
  const send = (method, path, data) => page.request.fetch(bench.url + path, { method, data });
  const ask = async (path) => (await send('GET', path)).json();
  const kind = { name: 'finder', description: 'Finds.', systemPrompt: 'Find.', tools: ['read'] };
  const storeKind = (profile) => send('POST', 'api/subagents/profiles', { cwd: bench.project, scope: 'global', profile });
  await bench.begin('Hello', 'Good morning.');
  await storeKind(kind);

  await page.goto(bench.url + 'settings/agent');
  const bash = page.locator('#tools').getByRole('checkbox', { name: 'bash' });
  await bash.waitFor();
  await send('PUT', 'api/tools/settings', { builtinTools: ['read', 'write'] });
  await becomes(async () => (await returnTo(page), bash.isChecked()), false);
  await press('Edit');
  await page.getByLabel('Its instructions').fill('Find it all.');
  await storeKind({ ...kind, description: 'Finds what is lost.', tools: ['read', 'grep'] });
  await press('Save');
  await page.getByLabel('Its instructions').waitFor({ state: 'detached' });
  const { profiles } = await ask(`api/subagents/profiles?cwd=${bench.project}`);
  const { description, systemPrompt, tools } = profiles.find(({ name }) => name === 'finder');
  assert.deepEqual([description, systemPrompt, tools], ['Finds what is lost.', 'Find it all.', ['read', 'grep']]);

  await page.goto(bench.url + 'settings/models');
  await page.locator('#ownServers').getByRole('button', { name: 'Edit' }).click();
  await page.getByText('Details', { exact: true }).first().click();
  await page.getByLabel('Shown as').first().fill('A bird');
  const { providers } = await ask('api/models-config');
  const { models } = providers.scripted;
  const changed = { ...providers.scripted, apiKey: 'a-new-key', models: [...models, { id: 'c-model' }] };
  await send('PUT', 'api/models-config', { providers: { scripted: changed } });
  await press('Test and use');
  await page.getByLabel('Address').waitFor({ state: 'detached' });
  const { scripted } = (await ask('api/models-config')).providers;
  assert.equal(scripted.apiKey, 'a-new-key');
  assert.deepEqual(scripted.models, [{ ...models[0], name: 'A bird' }, models[1], { id: 'c-model' }]);
  assert.deepEqual(bench.faults, []);
});
