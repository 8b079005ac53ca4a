// What stands beside the talk: changes, files and shells, with a real repository.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { becomes, holdFirst, openWorkbench } from './workbench.mjs';

const person = ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.org'];
const body = Array.from({ length: 40 }, (_, line) => `export const value${line} = ${line};\n`).join('');

function prepare({ project }) {
  const git = (...options) => execFileSync('git', ['-C', project, ...person, ...options]);
  git('init', '-q', '-b', 'main');
  writeFileSync(join(project, 'station.ts'), body);
  git('add', '.');
  git('commit', '-qm', 'Begin');
}

/** Opens them beside a conversation. */
async function showChanges(t, bench) {
  t.after(bench.close);
  await bench.begin('Hello', 'Good morning.');
  await bench.page.keyboard.press('Alt+c');
}

test("an agent's change is read, corrected and committed without a mouse", async (t) => {
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, ask, see, project } = bench;
  const station = join(project, 'station.ts');
  const edits = [{ oldText: 'value5 = 5', newText: 'value5 = 55' }];
  await ask('/script', [
    { parts: [{ call: 'edit', arguments: { path: 'station.ts', edits } }] },
    { parts: [{ say: 'It is changed.' }] },
  ]);
  await bench.begin('Change it');
  await see('It is changed.');
  const changes = page.getByRole('region', { name: 'Changes' });
  await page.getByRole('button', { name: 'Changes' }).getByText('+1').waitFor();
  await page.keyboard.press('Alt+c');
  await changes.getByRole('button', { name: 'station.ts' }).waitFor();
  await page.keyboard.press('Alt+j');
  const editor = changes.getByRole('textbox', { name: /station.ts/ });
  await editor.getByText('value5 = 5;').waitFor(); // what was there before

  await page.keyboard.press('Control+Home');
  await page.keyboard.type('// Mine\n');
  await changes.getByText('Unsaved').waitFor();
  await page.reload();
  await changes.getByText('Unsaved').waitFor();
  appendFileSync(station, '// Theirs\n');
  await changes.getByRole('alert').getByText('Somebody else').waitFor();
  await editor.getByText('// Theirs').waitFor();
  await changes.getByRole('button', { name: 'Keep mine' }).press('Enter');
  await editor.press('Control+s');
  await changes.getByText('Unsaved').waitFor({ state: 'detached' });
  assert.match(readFileSync(station, 'utf8'), /^\/\/ Mine\n[^]*value5 = 55/);

  await page.keyboard.press('Alt+m');
  await page.keyboard.press('Alt+r');
  await page.waitForFunction(() => document.activeElement?.matches('.xterm-helper-textarea'));
  await page.keyboard.type(`git ${person.join(' ')} commit -qam 'Change it' && echo all is $((40 + 2))\n`);
  await page.getByRole('region', { name: 'Terminal' }).getByText('all is 42').waitFor();
  await changes.getByText('Nothing has changed').waitFor();
  await page.keyboard.press('Alt+m');
  assert.equal(await page.evaluate(() => document.activeElement?.id), 'message');
  assert.equal(execFileSync('git', ['-C', project, 'status', '--porcelain']).toString(), '');

  const other = await page.context().newPage();
  await other.goto(page.url());
  await other.getByRole('region', { name: 'Terminal' }).getByText('all is 42').waitFor();
  assert.deepEqual(bench.faults, []);
});

test('who saves and types on finds each word where it was typed', async (t) => {
  const bench = await openWorkbench({ prepare });
  await showChanges(t, bench);
  const { page, project, press } = bench;
  const { keyboard } = page;
  const station = join(project, 'station.ts');
  const firstLine = () => readFileSync(station, 'utf8').split('\n')[0];
  // In one step: the page mustn't read it while it is empty.
  const replace = (text) => {
    writeFileSync(join(project, '../theirs'), text);
    renameSync(join(project, '../theirs'), station);
  };
  writeFileSync(join(project, 'track.ts'), 'new\n');
  // Every answer is late.
  await page.route(/type=(write|edit)/, async (route) => {
    const response = await route.fetch().catch(() => null);
    if (!response) return route.abort(); // the server dies below
    await new Promise((done) => setTimeout(done, 200));
    await route.fulfill({ response });
  });
  const isSaved = (view) => view.getByText('Unsaved').waitFor({ state: 'detached' });

  await press('Files');
  const files = page.getByRole('region', { name: 'Files' });
  const open = (name) => files.getByRole('button', { name }).click();
  await open('station.ts');
  await files.getByRole('textbox', { name: 'station.ts' }).press('End');
  await keyboard.type(' one');
  await keyboard.press('Control+s');
  await keyboard.type(' two');
  await files.getByRole('button', { name: 'Save' }).click();
  await keyboard.type(' three');
  await keyboard.press('Control+s');
  await isSaved(files);
  await open('track.ts');
  await files.getByRole('textbox', { name: 'track.ts' }).waitFor();
  await open('station.ts');
  await files.getByRole('textbox', { name: 'station.ts' }).focus();
  await keyboard.type(' four');
  await keyboard.press('Control+s');
  await isSaved(files);
  assert.equal(firstLine(), 'export const value0 = 0; one two three four');
  // What others write isn't theirs to undo.
  replace(readFileSync(station, 'utf8').replace('value1', 'theirs'));
  await files.getByText('theirs').waitFor();
  // Each letter may be a step of its own, when they come slowly.
  for (const _ of ' one two three four') await keyboard.press('Control+z');
  await keyboard.type('1');
  await keyboard.press('Control+s');
  await isSaved(files);
  assert.equal(firstLine(), 'export const value0 = 0;1');
  assert.match(readFileSync(station, 'utf8'), /theirs/);
  replace(body.replace('0;', '0;1'));
  await files.getByText('theirs').waitFor({ state: 'detached' });

  await keyboard.press('Alt+c');
  const changes = page.getByRole('region', { name: 'Changes' });
  const text = changes.getByRole('textbox', { name: 'station.ts' });
  await text.press('Tab'); // leads on
  await keyboard.press('Alt+j');
  await keyboard.press('Alt+u');
  await keyboard.press('Control+z');
  await changes.getByRole('button', { name: 'Put back' }).click();
  await keyboard.press('Control+s');
  await isSaved(changes);
  await changes.getByRole('button', { name: 'station.ts' }).getByText('+1').waitFor({ state: 'detached' });
  assert.equal(readFileSync(station, 'utf8'), body);
  await keyboard.type('// ');
  await keyboard.press('Control+s');
  await isSaved(changes);
  assert.equal(readFileSync(station, 'utf8'), `// ${body}`);

  // The server dies behind a save, and the next one knows nothing of it.
  await page.route(/type=write/, async (route) => {
    await route.fetch();
    await bench.stop('SIGKILL');
    await route.abort();
  }, { times: 1 });
  await keyboard.type('one');
  await keyboard.press('Control+s');
  await keyboard.type(' two');
  await becomes(() => readFileSync(station, 'utf8').slice(0, 6), '// one');
  await bench.restart();
  await keyboard.press('Control+s');
  await isSaved(changes);
  assert.equal(readFileSync(station, 'utf8'), `// one two${body}`);
  assert.deepEqual(bench.faults, []);
});

test('one key leads from change to change, and on into the next file', async (t) => {
  const bench = await openWorkbench({
    prepare: ({ project }) => {
      const station = join(project, 'station.ts');
      writeFileSync(join(project, 'train.ts'), 'forgotten by git, but kept\n');
      prepare({ project });
      execFileSync('git', ['-C', project, 'rm', '-q', '--cached', 'train.ts']);
      writeFileSync(station, body.replace('value5 = 5', 'value5 = 55').replace('value30 = 30', 'value30 = 33'));
      writeFileSync(join(project, 'track.ts'), 'new\n');
    },
  });
  await showChanges(t, bench);
  const { page } = bench;
  const changes = page.getByRole('region', { name: 'Changes' });
  await changes.getByRole('button', { name: 'track.ts' }).waitFor();
  const line = changes.locator('.cm-activeLine');
  for (const [key, text] of [
    ['Alt+j', 'value5 = 55'],
    ['Alt+j', 'value30 = 33'],
    ['Alt+j', 'new'],
    ['Alt+k', 'value30 = 33'],
  ]) {
    await page.keyboard.press(key);
    await line.filter({ hasText: text }).waitFor();
  }
  // What is folded opens for the cursor.
  await becomes(() => changes.getByText('value36 = 36').count(), 0);
  for (let lines = 0; lines < 4; lines++) await page.keyboard.press('ArrowDown');
  await changes.getByText('value36 = 36').waitFor();

  // Whoever has left stays away when another file takes the place of this one.
  await bench.ask('/script', [
    { parts: [{ wait: 'left' }, { call: 'bash', arguments: { command: 'git checkout -q station.ts' } }] },
    { parts: [{ say: 'It is as it was.' }] },
  ]);
  await bench.say('Put it back');
  await page.keyboard.press('Alt+k');
  await line.filter({ hasText: 'value30 = 33' }).waitFor();
  await page.keyboard.press('Alt+m');
  await bench.ask('/open/left');
  await changes.getByRole('textbox', { name: 'track.ts' }).waitFor();
  await page.keyboard.type('mine');
  assert.equal(await bench.message.inputValue(), 'mine');
  assert.deepEqual(bench.faults, []);
});

test('a terminal takes letters that two keys make, and is replayed as it was', async (t) => {
  const bench = await openWorkbench({ prepare });
  await showChanges(t, bench);
  const { page } = bench;
  await page.keyboard.press('Alt+r');
  const terminal = page.getByRole('region', { name: 'Terminal' });
  await page.waitForFunction(() => document.activeElement?.matches('.xterm-helper-textarea'));
  // Programs ask what terminal it is, and wait for the answer.
  await page.keyboard.type("printf '\\e[c'; read -rsd c; clear; echo caf");
  // As Firefox tells it.
  await page.evaluate(() => {
    const keys = document.activeElement;
    const tell = (Kind, name, more) => keys.dispatchEvent(new Kind(name, { bubbles: true, composed: true, ...more }));
    tell(KeyboardEvent, 'keydown', { key: 'Dead' });
    tell(CompositionEvent, 'compositionstart');
    tell(KeyboardEvent, 'keydown', { key: '\u00E9', keyCode: 69, isComposing: true });
    tell(CompositionEvent, 'compositionend', { data: '' });
    tell(InputEvent, 'input', { data: '\u00E9', inputType: 'insertText' });
  });
  // More than a line, and back to where it began.
  await page.keyboard.type("; printf 'a%.0s' $(seq $((COLUMNS + 5))); printf '\\r\\e[A='; sleep 99\n");
  await terminal.getByText(/^=a+/).waitFor();
  const wider = await page.context().newPage();
  await wider.setViewportSize({ width: 1900, height: 900 });
  await wider.goto(page.url());
  const replayed = wider.getByRole('region', { name: 'Terminal' });
  await replayed.getByText(/^=a+/).waitFor();
  await replayed.getByText(/^caf\u00E9\s*$/).waitFor();
  await replayed.getByRole('textbox').focus();
  await wider.keyboard.type('mine');
  await replayed.getByText(/^=minea+/).waitFor(); // and no second answer before it

  // Once the page is gone that was used last, any one answers.
  await wider.keyboard.press('Control+c');
  await wider.keyboard.type("clear; echo until; until [ -e go ]; do sleep 0.05; done; printf '\\e[c'; read -rsd c; echo heard\n");
  await replayed.getByText(/^until/).waitFor(); // a browser takes along what it hasn't sent yet
  await wider.goto('about:blank');
  await page.reload();
  await terminal.getByText(/^until/).waitFor();
  writeFileSync(join(bench.project, 'go'), '');
  await terminal.getByText(/^heard/).waitFor();
  await terminal.getByRole('button', { name: 'New terminal' }).dblclick();
  await terminal.getByRole('button', { name: 'Terminal 2' }).waitFor();
  assert.deepEqual(bench.faults, []);
});

test('who works in a part of a repository can read all that has changed in it', async (t) => {
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, project } = bench;
  mkdirSync(join(project, 'part'));
  appendFileSync(join(project, 'station.ts'), 'at its top\n');
  await bench.answer('Good morning.');
  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(join(project, 'part'));
  await bench.say('Hello');
  await bench.see('Good morning.');
  await page.keyboard.press('Alt+c');
  await page.getByRole('button', { name: '../station.ts' }).click();
  await page.getByRole('textbox', { name: /station.ts/ }).getByText('at its top').waitFor();
  assert.deepEqual(bench.faults, []);
});

test('changes count what is new and nothing else, and show what a moved folder has left', async (t) => {
  const bench = await openWorkbench({
    prepare(place) {
      prepare(place);
      const { project } = place;
      mkdirSync(join(project, 'docs'));
      writeFileSync(join(project, 'docs/guide.ts'), 'the old guide\n');
      appendFileSync(join(project, 'station.ts'), 'appended\n');
      execFileSync('git', ['-C', project, 'add', '.']);
      execFileSync('git', ['-C', project, ...person, 'commit', '-qm', 'Go on']);
      renameSync(join(project, 'docs'), join(project, 'moved'));
      symlinkSync('moved', join(project, 'docs'));
      appendFileSync(join(project, 'moved/guide.ts'), 'the new guide\n');
    },
  });
  await showChanges(t, bench);
  const { page, project } = bench;
  const changes = page.getByRole('region', { name: 'Changes' });
  const row = changes.getByRole('button', { name: 'moved/guide.ts' });
  await row.getByText('+2').waitFor();
  appendFileSync(join(project, 'moved/guide.ts'), 'and more\n');
  await bench.answer('Good evening.');
  await bench.say('Hello again');
  await row.getByText('+3').waitFor();

  await changes.getByRole('button', { name: 'docs/guide.ts' }).click();
  await changes.locator('.cm-deletedChunk').getByText('the old guide').waitFor();
  assert.equal(await changes.getByText('the new guide').count(), 0);

  await changes.getByRole('button', { name: 'Go on' }).click();
  await changes.getByRole('button', { name: 'station.ts' }).click();
  await changes.locator('.cm-changedLine').getByText('appended').click();
  await page.keyboard.press('Alt+u'); // What was committed stays so.
  assert.equal(await changes.locator('.cm-changedLine').count(), 1);
  assert.deepEqual(await changes.locator('.cm-deletedChunk').allTextContents(), ['']);
  assert.deepEqual(bench.faults, []);
});

test('the list of sessions can be dragged so wide that the talk has no room, and back', async (t) => {
  const bench = await openWorkbench({ prepare });
  await showChanges(t, bench);
  const { page } = bench;
  await page.getByRole('region', { name: 'Changes' }).waitFor();
  const side = page.locator('#side');
  for (const [x, talk] of [
    [900, 'hidden'],
    [250, 'visible'],
  ]) {
    const { width } = await side.boundingBox();
    await page.mouse.move(width, 300);
    await page.mouse.down();
    await page.mouse.move(x, 300);
    await page.mouse.up();
    await bench.message.waitFor({ state: talk });
  }
  assert.equal((await side.boundingBox()).width, 250);
});

test('files are made, found by a few letters, renamed and deleted, and the tree follows the disk', async (t) => {
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, see, press, project } = bench;
  await bench.answer('See `station.ts:3`.');
  await bench.begin('Where is it?');
  await page.getByRole('link', { name: 'station.ts:3' }).click();
  const files = page.getByRole('region', { name: 'Files' });
  await files.getByRole('textbox', { name: /station.ts/ }).getByText('value2 = 2').waitFor();
  await press('New file');
  await page.getByRole('textbox', { name: 'New file' }).fill('station.ts');
  const answer = await holdFirst(page, 'POST', /type=upload/);
  await page.keyboard.press('Enter');
  await page.keyboard.type('For the new one');
  answer.release();
  await files.getByRole('alert').getByText('already exist').waitFor();
  await becomes(() => bench.message.inputValue(), 'For the new one');
  await page.getByRole('textbox', { name: 'New file' }).fill('notes.md');
  await page.keyboard.press('Enter');
  await files.getByRole('button', { name: 'notes.md' }).waitFor();
  await files.getByRole('textbox', { name: /notes.md/ }).pressSequentially('Unsaved');
  let rename;
  const late = new Promise((resolve) => (rename = resolve));
  await page.route(/type=rename/, (route) => late.then(() => route.continue()));
  await files.getByRole('button', { name: 'notes.md' }).press('F2');
  await page.getByRole('textbox', { name: 'Rename' }).fill('words.md');
  await page.keyboard.press('Enter');
  await files.getByRole('button', { name: 'station.ts' }).press('F2');
  rename();
  await files.getByRole('textbox', { name: /words.md/ }).getByText('Unsaved').waitFor();
  await becomes(() => page.getByRole('textbox', { name: 'Rename' }).inputValue(), 'station.ts');
  await page.keyboard.press('Escape');
  rmSync(join(project, 'words.md'));
  await files.getByText('This file is gone.').waitFor();
  await press('Save');
  await becomes(() => existsSync(join(project, 'words.md')), true);
  for (const state of ['hidden', 'visible']) {
    await press('Files');
    await files.waitFor({ state });
  }
  await page.keyboard.press('Control+k');
  await page.keyboard.type('words');
  await page.getByRole('option', { name: /words/ }).waitFor();
  await page.keyboard.press('Escape');
  await becomes(() => page.getByRole('dialog').count(), 0);
  writeFileSync(join(project, 'from-elsewhere.txt'), 'hello');
  await page.keyboard.press('Control+k');
  await page.keyboard.type('elsew');
  await page.getByRole('option', { name: /from-elsewhere/ }).waitFor();
  await page.keyboard.press('Enter');
  await files.getByRole('textbox', { name: /from-elsewhere/ }).getByText('hello').waitFor();
  await page.waitForFunction(() => /from-elsewhere/.test(document.activeElement.dataset.text));
  await page.keyboard.type('So ');
  await files.getByText('So hello').waitFor();
  await page.keyboard.press('Control+s');
  await files.getByText('Unsaved').waitFor({ state: 'detached' });
  const words = files.getByRole('button', { name: 'words.md' });
  // A row that is only just drawn anew can't take the keyboard yet.
  const hasKeys = () => words.focus().then(() => words.evaluate((row) => row === document.activeElement));
  await becomes(hasKeys, true);
  await page.keyboard.press('Delete');
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).press('Enter');
  await words.waitFor({ state: 'detached' });
  assert(!existsSync(join(project, 'words.md')));
  // Left out as a rule, but not when somebody makes one.
  await press('New folder');
  await page.getByRole('textbox', { name: 'New folder' }).fill('build');
  await page.keyboard.press('Enter');
  const build = files.getByRole('button', { name: 'build', exact: true });
  await build.click();
  const far = '<img src="https://example.org/far.png" alt="Far">';
  const guide = `<div align="center">\n\nSee [the station](../station.ts).\n\n![Sign](../sign.svg) ${far}\n</div>`;
  writeFileSync(join(project, 'build/guide.md'), guide);
  writeFileSync(join(project, 'sign.svg'), '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>');
  await files.getByRole('button', { name: 'guide.md' }).click();
  await press('Preview');
  await files.getByRole('link', { name: 'Far' }).waitFor();
  await becomes(() => files.getByText('align').count(), 0);
  await page.waitForFunction(() => document.querySelector('img[alt=Sign]').naturalWidth > 0);
  await files.getByRole('link', { name: 'the station' }).click();
  await files.getByRole('textbox', { name: /station.ts/ }).waitFor();
  writeFileSync(join(project, 'build/all.sh'), 'make');
  await files.getByRole('button', { name: 'all.sh' }).click();
  await build.click();
  await files.getByRole('button', { name: 'all.sh' }).waitFor({ state: 'detached' });

  const dataTransfer = await page.evaluateHandle(() => {
    const data = new DataTransfer();
    data.items.add(new File([], '.git'));
    return data;
  });
  await files.getByRole('navigation').dispatchEvent('drop', { dataTransfer });
  await see('Cannot upload into .git');

  // What fails to open or to download says so here.
  writeFileSync(join(project, 'letter.docx'), 'no letter');
  await files.getByRole('button', { name: 'letter.docx' }).click();
  await see('damaged');
  rmSync(join(project, 'letter.docx'));
  await see('Not found');
  symlinkSync('/etc/hostname', join(project, 'outside'));
  await files.getByRole('listitem').filter({ hasText: 'outside' }).getByRole('button', { name: 'Actions' }).press('Enter');
  await press('Download');
  await see('may not open this');
  // Whoever looks elsewhere is asked when they are back.
  const brought = ['station.ts', 'sign.svg'].map((name) => join(project, '..', name));
  brought.forEach((path) => writeFileSync(path, 'brought'));
  await files.locator('input[type=file]').setInputFiles(brought);
  await page.keyboard.press('Alt+c');
  await page.getByRole('region', { name: 'Changes' }).waitFor();
  await page.keyboard.press('Alt+l');
  await page.getByRole('alertdialog').waitFor();
  rmSync(brought[1]); // it holds up no other
  await page.getByRole('alertdialog').getByRole('button', { name: 'Replace' }).click();
  await becomes(() => readFileSync(join(project, 'station.ts'), 'utf8'), 'brought');
  await see("sign.svg can't be read.");
  assert.deepEqual(bench.faults, []);
});

test('who reads or hears something stays there until it changes, and lost answers are asked for again', async (t) => {
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, project } = bench;
  const picture = (size) => `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}"/>`;
  writeFileSync(join(project, 'sign.svg'), picture(9));
  writeFileSync(join(project, 'guide.md'), '# Guide\n\n![Sign](sign.svg)');
  writeFileSync(join(project, 'plan.pdf'), '%PDF-1.4');
  const known = new Set();
  await page.route(/\/api\/(git|files|file-index|models|worktrees)/, (route) => {
    const question = route.request().url();
    if (known.has(question)) return route.fallback();
    known.add(question);
    return route.abort();
  });
  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(project);
  await page.getByText('Worktrees').waitFor();
  await bench.say('Hello', 'Good morning.');
  await page.getByRole('button', { name: 'Changes' }).getByText('3').waitFor();
  await bench.press('Files');
  const files = page.getByRole('region', { name: 'Files' });
  const open = (name) => files.getByRole('button', { name }).click();
  const width = () => files.getByRole('img', { name: 'Sign' }).evaluate((image) => image.naturalWidth);
  await open('guide.md');
  await bench.press('Preview');
  await becomes(width, 9);
  writeFileSync(join(project, 'sign.svg'), picture(12));
  await bench.say('Go on', 'It is larger.');
  await becomes(width, 12);

  await open('plan.pdf');
  const address = () => files.locator('iframe').getAttribute('src');
  const before = await address();
  const looked = page.waitForResponse(/plan.pdf\?type=meta/);
  await bench.say('Go on', 'Nothing is new.');
  await looked;
  assert.equal(await address(), before);
  writeFileSync(join(project, 'plan.pdf'), '%PDF-1.4 new');
  await becomes(async () => (await address()) === before, false);
  assert.deepEqual(bench.faults, []);
});

test('a file that cannot be changed here is read all the same, whatever its size', async (t) => {
  const bench = await openWorkbench({ prepare });
  const { page, press, project } = bench;
  const log = join(project, 'build.log');
  writeFileSync(log, 'first line\n' + 'and so on\n'.repeat(500_000));
  writeFileSync(join(project, 'old.txt'), Buffer.from('caf\u00E9 noir', 'latin1'));
  await showChanges(t, bench);
  await press('Files');
  const files = page.getByRole('region', { name: 'Files' });
  const open = async (name, text) => {
    await files.getByRole('button', { name }).click();
    await files.getByRole('textbox', { name }).getByText(text).waitFor();
  };
  await open('old.txt', 'noir');
  await open('build.log', 'first line');
  await press('End');
  appendFileSync(log, 'it is done\n');
  await files.getByRole('textbox', { name: 'build.log' }).getByText('it is done').waitFor();
  assert.deepEqual(bench.faults, []);
});

test('a file outside the project is saved once the person agrees, and instructions are offered to the agent', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, project } = bench;
  const outside = join(project, '../AGENTS.md');
  writeFileSync(outside, 'theirs');
  await bench.answer(`See \`${outside}\`.`);
  await bench.begin('What went wrong?');
  const files = page.getByRole('region', { name: 'Files' });
  await page.getByRole('link', { name: outside }).click();
  await files.getByRole('textbox', { name: outside }).press('Control+a');
  await page.keyboard.type('mine');
  await bench.press('Save');
  const question = page.getByRole('alertdialog');
  await question.getByRole('button', { name: 'Cancel' }).click();
  assert.equal(readFileSync(outside, 'utf8'), 'theirs');
  await bench.press('Save');
  await question.getByRole('button', { name: 'Save' }).click();
  await question.waitFor({ state: 'detached' });
  assert.equal(readFileSync(outside, 'utf8'), 'mine');
  await bench.press('Use the new ones');
  await page.getByRole('button', { name: 'Use the new ones' }).waitFor({ state: 'detached' });
  await bench.say('And now?', 'I see.');
  assert.match(JSON.stringify(await bench.requests()), /AGENTS.md[^>]*>[^<]*mine/);
  assert.deepEqual(bench.faults, []);
});

test('a risky task gets a checkout of its own, which goes again when nothing is lost unasked', async (t) => {
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, see, say } = bench;
  const folder = page.getByLabel('Folder');
  await page.goto(bench.url);
  await folder.fill(bench.project);
  await bench.press('Worktrees');
  let letGo;
  const gate = new Promise((resolve) => (letGo = resolve));
  await page.route('**/api/worktrees', (route) => gate.then(() => route.continue()));
  await page.getByRole('textbox', { name: 'Branch for a new worktree' }).fill('risky');
  await page.keyboard.press('Enter');
  await bench.answer('It is tried.');
  await say('Try it'); // waits for the checkout
  letGo();
  await see('It is tried.');
  await page.getByRole('link', { name: 'New session', exact: true }).click();
  const place = await folder.inputValue();
  assert.match(place, /risky$/);
  writeFileSync(join(place, 'new.ts'), 'unsaved');
  await page.getByRole('listitem').filter({ hasText: 'risky' }).getByRole('button', { name: 'Remove' }).click();
  const question = page.getByRole('alertdialog');
  const { x, y } = await question.getByRole('button', { name: 'Remove' }).boundingBox();
  await page.mouse.click(x + 5, y + 5);
  await question.getByText('They would be lost').waitFor();
  // The second half of a double click is no answer to that.
  for (const half of ['down', 'up']) await page.mouse[half]({ clickCount: 2 });
  assert(await question.getByRole('button', { name: 'Remove' }).isEnabled());
  assert(existsSync(join(place, 'new.ts')));
  await question.getByRole('button', { name: 'Remove' }).click();
  await question.waitFor({ state: 'detached' });
  assert(!existsSync(place));
  await becomes(() => folder.inputValue(), bench.project);
  assert.deepEqual(bench.faults, []);
});

test('a project of worktrees alone has the name of its folder, and goes on where somebody was last', async (t) => {
  const bench = await openWorkbench({ prepare });
  t.after(bench.close);
  const { page, project } = bench;
  const git = (folder, ...options) => execFileSync('git', ['-C', join(project, folder), ...options]);
  git('', 'clone', '-q', '--bare', '.', 'shop/.bare');
  git('shop/.bare', 'worktree', 'add', '-q', '../main');
  await page.goto(bench.url);
  await page.getByLabel('Folder').fill(join(project, 'shop/main'));
  await bench.say('Hello', 'Good morning.');
  await page.getByRole('link', { name: 'New session in shop' }).press('Enter');
  await becomes(() => page.getByLabel('Folder').inputValue(), join(project, 'shop/main'));
  assert.deepEqual(bench.faults, []);
});

test('a sub-agent is seen at work, and left again the way one came', async (t) => {
  const bench = await openWorkbench();
  t.after(bench.close);
  const { page, ask, see } = bench;
  await page.goto(bench.url + 'settings/agent');
  const allowed = { name: 'Agents may use sub-agents' };
  await page.getByRole('checkbox', allowed).click();
  await page.getByRole('checkbox', { ...allowed, checked: true }).waitFor();
  await ask('/script', [
    { parts: [{ call: 'subagent', arguments: { prompt: 'Find slow tests.', description: 'Look for slow tests' } }] },
    { parts: [{ wait: 'found' }, { say: 'Two are **slow**.' }] },
    { parts: [{ say: 'So it is two.' }] },
  ]);
  await bench.begin('Which tests are slow?');
  await see('1 sub-agent works');
  await page.getByRole('link', { name: 'Open its conversation' }).click();
  await see('Find slow tests.');
  await ask('/open/found');
  await see('Two are slow.');
  await page.getByRole('link', { name: 'Back to Which tests are slow?' }).click();
  await see('So it is two.');
  await page.getByText('1 sub-agent works').waitFor({ state: 'detached' });
  assert.deepEqual(bench.faults, []);
});
