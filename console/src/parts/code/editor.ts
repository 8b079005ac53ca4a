// A text with its colours, and beside another one what differs. Loaded when the first is shown.
import {
  defaultKeymap,
  history,
  historyField,
  historyKeymap,
  indentWithTab,
  isolateHistory,
} from '@codemirror/commands';
import {
  bracketMatching,
  HighlightStyle,
  indentOnInput,
  LanguageDescription,
  type LanguageSupport,
  StreamLanguage,
  syntaxHighlighting,
} from '@codemirror/language';
import { languages } from '@codemirror/language-data';
import { getChunks, rejectChunk, uncollapseUnchanged, unifiedMergeView, type Chunk } from '@codemirror/merge';
import { highlightSelectionMatches, search, searchKeymap } from '@codemirror/search';
import {
  Annotation,
  Compartment,
  EditorState,
  EditorSelection,
  type Extension,
  type Range,
  type StateEffect,
  type Text,
  Transaction,
} from '@codemirror/state';
import { Decoration, drawSelection, EditorView, highlightActiveLine, keymap, lineNumbers } from '@codemirror/view';
import { tags } from '@lezer/highlight';
import { hint } from '../../commands.svelte';
import { isTouched } from '../../focus';
import { preferences, t } from '../../stores/preferences.svelte';
import { compare } from './compare';
import { phrases } from './texts';

export interface CodeOptions {
  label: string;
  text: string;
  /** Tells the language. */
  path: string;
  /** What it was before: then the differences show. */
  original: string | null;
  /** Of its lines, where they aren't counted from 1; 0 shows none. */
  numbers?: readonly number[];
  /** What Ctrl+S does here. */
  save?: () => void;
  /** Told of what the person changes. Without it nobody can. */
  change?: (text: string) => void;
  /** Whether Tab indents. Elsewhere it leads on. */
  indents?: boolean;
  /** What lasts longer than the editor. */
  memory?: CodeMemory;
}

/** Where somebody was in a text, and what they can undo. */
export interface CodeMemory {
  left?: { doc: Text; selection: EditorSelection; history: unknown; scroll: StateEffect<unknown>; isVisited: boolean };
}

/** Came from the program, not from the person. */
const isOurs = Annotation.define<boolean>();

const colors = HighlightStyle.define([
  { tag: [tags.keyword, tags.bool, tags.null, tags.meta, tags.operatorKeyword], color: 'var(--code-keyword)' },
  { tag: [tags.string, tags.regexp, tags.special(tags.string)], color: 'var(--code-text)' },
  { tag: [tags.number, tags.atom, tags.escape], color: 'var(--code-number)' },
  {
    tag: [tags.typeName, tags.className, tags.tagName, tags.function(tags.variableName), tags.propertyName],
    color: 'var(--code-name)',
  },
  { tag: [tags.comment, tags.quote], color: 'var(--code-comment)' },
  { tag: [tags.heading, tags.strong], fontWeight: '600' },
  { tag: tags.emphasis, fontStyle: 'italic' },
  { tag: [tags.link, tags.url], color: 'var(--accent)' },
]);

const panelControls = {
  padding: '0.125rem 0.5rem',
  border: '1px solid var(--line-strong)',
  borderRadius: 'var(--round)',
  background: 'var(--ground)',
  color: 'var(--text)',
};
const look = EditorView.theme({
  '&': { height: '100%', background: 'var(--ground)', color: 'var(--text)', fontSize: 'var(--size-small)' },
  '&.cm-focused': { outline: 'none' },
  '.cm-scroller': { fontFamily: 'var(--font-code)', lineHeight: 'var(--code-line)', scrollbarWidth: 'thin' },
  '.cm-content': { caretColor: 'var(--text)' },
  // Where little fits, nobody wants to push each line aside to read it.
  '@container (max-width: 32rem)': {
    '.cm-content': { flexShrink: '1', minWidth: '0', whiteSpace: 'break-spaces', overflowWrap: 'anywhere' },
  },
  '.cm-cursor': { borderLeftColor: 'var(--text)' },
  '.cm-gutters': { background: 'var(--ground)', color: 'var(--text-quiet)', border: '0' },
  '.cm-activeLine, .cm-activeLineGutter': { background: 'transparent' },
  // It tells where a key, or a link to a line, has led.
  '.cm-activeLine': { boxShadow: 'inset 2px 0 var(--accent)' },
  '.cm-selectionBackground, &.cm-focused > .cm-scroller > .cm-selectionLayer .cm-selectionBackground': {
    background: 'var(--accent-ground)',
  },
  '.cm-searchMatch, .cm-selectionMatch': { background: 'var(--accent-ground)' },
  '.cm-searchMatch-selected': { background: 'var(--accent)', color: 'var(--on-accent)' },
  '.cm-matchingBracket': { background: 'var(--ground-hover)', outline: '1px solid var(--line-strong)' },
  '.cm-panels': { background: 'var(--ground-side)', color: 'var(--text)', borderColor: 'var(--line)' },
  '.cm-textfield': panelControls,
  '.cm-button': { ...panelControls, backgroundImage: 'none' },
  // Signs stand before the lines, for those to whom the colours are one.
  '&.cm-merge-b .cm-line, .cm-deletedLine': { position: 'relative', paddingLeft: '1.375rem' },
  '.cm-changedLine::before, .cm-deletedLine::before': {
    position: 'absolute',
    left: '0.5rem',
    color: 'var(--text-quiet)',
  },
  '.cm-changedLine::before': { content: '"+"' },
  '.cm-deletedLine::before': { content: '"−"' },
  '&.cm-merge-b .cm-changedLine, .cm-insertedLine': { background: 'var(--came)' },
  '&.cm-merge-b .cm-changedText': { background: 'var(--came-word)' },
  '.cm-deletedChunk': { background: 'var(--went)', paddingLeft: '0' },
  '.cm-deletedChunk:not(:has(.cm-deletedLine))': { background: 'var(--came)' },
  '.cm-deletedChunk .cm-deletedText': { background: 'var(--went-word)' },
  // Where whole lines came or went, there is nothing to compare.
  '.cm-whole .cm-changedText, .cm-deletedChunk:has(+ .cm-belowGone) .cm-deletedText': { background: 'none' },
  '.cm-deletedLine, .cm-deletedLine del': { textDecoration: 'none' },
  // They stay in sight beside long lines, and have a line of their own where they would lie on words.
  '.cm-deletedChunk .cm-chunkButtons': {
    position: 'static',
    display: 'flow-root',
    height: 'clamp(0rem, (var(--letters) * 1ch + 10rem - 100cqw) * 999, var(--code-line) * 1em)',
  },
  '.cm-deletedChunk .cm-chunkButtons button': {
    position: 'sticky',
    zIndex: '1',
    right: '0.5rem',
    float: 'right',
    margin: '0',
    padding: '0 0.5rem',
    borderRadius: 'var(--round)',
    background: 'var(--ground)',
    color: 'var(--text-quiet)',
    font: 'var(--size-small) / var(--code-line) var(--font)',
  },
  '@media (hover: none)': {
    '.cm-deletedChunk .cm-chunkButtons button::after': { content: '""', position: 'absolute', inset: '-0.625rem 0' },
  },
  '.cm-deletedChunk .cm-chunkButtons button:hover': { color: 'var(--text)', background: 'var(--ground-hover)' },
  '&.cm-merge-b .cm-changedLineGutter': { background: 'var(--good)' },
  '.cm-collapsedLines': { background: 'var(--ground-side)', color: 'var(--text-quiet)' },
  '.cm-collapsedLines:before, .cm-collapsedLines:after': { content: '"⋯"' },
  '.cm-panel.cm-search': { padding: '0.25rem 2rem 0.25rem 0.5rem', font: 'var(--size-small) var(--font)' },
  '.cm-panel.cm-search [name=close]': { width: '1.75rem', height: '1.75rem', cursor: 'pointer' },
  '.cm-panel.cm-search :is(input, button, label)': { fontSize: 'inherit' },
});

function ownWords(): Extension {
  const { locale } = preferences;
  if (locale === 'en') return [];
  const translated = Object.entries(phrases).map(([name, text]) => [name, text[locale === 'zh-CN' ? 0 : 1]] as const);
  return EditorState.phrases.of(Object.fromEntries(translated));
}

export class CodeEditor {
  private readonly view: EditorView;
  private readonly language = new Compartment();
  private support?: LanguageSupport;
  private readonly difference = new Compartment();
  private readonly memory: CodeMemory;
  /** Somebody has been in it since it opened. */
  private isVisited = false;
  private readonly canChange: boolean;
  private original: string | null;

  /** In a shadow root, because the page forbids the style elements that it would make elsewhere. */
  constructor(root: ShadowRoot, options: CodeOptions) {
    const { label, text, path, original, numbers, save, change, indents, memory = {} } = options;
    const { left } = memory;
    this.memory = memory;
    this.original = original;
    this.canChange = change !== undefined;
    const isProse = /\.(md|markdown|txt|rst)$/i.test(path);
    this.view = new EditorView({
      root,
      parent: root,
      scrollTo: left?.scroll,
      state: EditorState.create({
        doc: left?.doc ?? text,
        selection: left?.selection,
        extensions: [
          lineNumbers(
            numbers && { formatNumber: (line) => String(numbers[line - 1] || '') },
          ),
          drawSelection(),
          highlightActiveLine(),
          highlightSelectionMatches(),
          bracketMatching(),
          search({ top: true }),
          syntaxHighlighting(colors),
          look,
          ownWords(),
          isProse ? EditorView.lineWrapping : [],
          EditorView.contentAttributes.of({ 'aria-label': label, tabindex: '0' }),
          this.language.of([]),
          this.difference.of(this.differences()),
          change ? [history(), indentOnInput(), indents ? keymap.of([indentWithTab]) : []] : [readOnly],
          left ? historyField.init(() => left.history) : [],
          save ? keymap.of([{ key: 'Mod-s', preventDefault: true, run: () => (save(), true) }]) : [],
          // Some of these keys are the page's own.
          keymap.of([...searchKeymap, ...historyKeymap, ...defaultKeymap].filter(({ key }) => !/^Alt-[lu]$/.test(key ?? ''))),
          EditorView.updateListener.of((update) => {
            const isPerson = !update.transactions.some((transaction) => transaction.annotation(isOurs));
            this.isVisited ||= update.selectionSet && isPerson;
            if (update.docChanged && isPerson) change?.(update.state.doc.toString());
          }),
        ],
      }),
    });
    // Whoever gives the keyboard to the editor finds this first, where keys do nothing.
    this.view.scrollDOM.addEventListener('focus', () => this.view.focus());
    // Most of it is what a page has.
    const name = (path.split('/').at(-1) ?? path).replace(/\.svelte$/, '.html');
    void LanguageDescription.matchFilename(languages, name)
      ?.load()
      .then((support) => {
        this.support = support;
        this.view.dispatch({ effects: this.colourFor(this.view.state.doc.toString()) });
        // What was there before has its colours only when it is drawn again.
        if (this.original !== null) this.showDifferences();
      });
  }

  /** Takes in what others have written. Undoing stays with what the person has done. */
  setText(text: string): void {
    this.replaceText(text, [isOurs.of(true), Transaction.addToHistory.of(false)]);
  }

  /** Changes only what differs: the cursor and the eyes stay where they are. */
  replaceText(text: string, annotations: Annotation<unknown>[] = [isolateHistory.of('full')]): void {
    const before = this.view.state.doc.toString();
    if (text === before) return;
    let from = 0;
    const shorter = Math.min(text.length, before.length);
    while (from < shorter && text[from] === before[from]) from++;
    let end = 0;
    while (end < shorter - from && text.at(-1 - end) === before.at(-1 - end)) end++;
    const changes = { from, to: before.length - end, insert: text.slice(from, text.length - end) };
    this.view.dispatch({ changes, annotations, effects: this.colourFor(text) });
  }

  /** No colours where the page would stand still for them. */
  private colourFor(text: string): StateEffect<unknown> {
    return this.language.reconfigure(this.support && !isSlow(this.support, text) ? this.support : []);
  }

  compareWith(original: string | null): void {
    if (original === this.original) return;
    this.original = original;
    this.showDifferences();
  }

  private differences(): Extension {
    if (this.original === null) return [];
    const merge = unifiedMergeView({
      original: this.original,
      mergeControls: this.canChange && ((kind, act) => putBackButton(kind, act, () => this.focus())),
      collapseUnchanged: { margin: 3, minSize: 6 },
      diffConfig: { override: compare },
    });
    return [merge, wholeLines, unfolding];
  }

  private showDifferences(): void {
    this.view.dispatch({ effects: this.difference.reconfigure(this.differences()) });
    // Nothing folds where somebody is.
    const { selection } = this.view.state;
    if (this.isVisited || this.memory.left?.isVisited) this.view.dispatch({ selection, annotations: isOurs.of(true) });
  }

  goToLine(number: number): void {
    const line = this.view.state.doc.line(Math.min(Math.max(number, 1), this.view.state.doc.lines));
    const effects = EditorView.scrollIntoView(line.from, { y: 'center' });
    this.view.dispatch({ selection: { anchor: line.from }, effects });
  }

  /** From change to change. Says whether there was another one. */
  toChange(way: 1 | -1): boolean {
    const { head } = this.view.state.selection.main;
    const chunks = getChunks(this.view.state)?.chunks ?? [];
    const next =
      way > 0
        ? chunks.find(({ fromB, endB }) => fromB > head || (!this.isVisited && endB >= head))
        : chunks.findLast(({ fromB, toB }) => toB <= head && fromB < head);
    if (next) this.goTo(next);
    return next !== undefined;
  }

  /** The first or the last change, for who comes from the file before or behind it. */
  toEdge(way: 1 | -1): void {
    const chunk = getChunks(this.view.state)?.chunks.at(way > 0 ? 0 : -1);
    if (chunk) this.goTo(chunk);
  }

  private goTo({ fromB, endB }: Chunk): void {
    const anchor = Math.min(fromB, this.view.state.doc.length);
    const range = EditorSelection.range(Math.min(endB, this.view.state.doc.length), anchor);
    // What was there before stands above it.
    const effects = EditorView.scrollIntoView(range, { y: 'nearest', yMargin: 96 });
    this.view.dispatch({ selection: { anchor }, effects });
  }

  /** Makes the change at the cursor undone. It is an edit like any other. */
  putBack(): void {
    if (this.canChange && this.original !== null) rejectChunk(this.view);
  }

  focus(): void {
    this.view.focus();
  }
  /** Takes what somebody wrote before it was there, if it is new: nobody knows where in a text they meant. */
  begin(text: string): boolean {
    const { state } = this.view;
    const isNew = this.canChange && state.doc.length === 0;
    if (isNew) this.view.dispatch(state.replaceSelection(text), { userEvent: 'input.paste', scrollIntoView: true });
    return isNew;
  }
  get hasKeys(): boolean {
    return this.view.hasFocus;
  }

  close(): void {
    const { doc, selection } = this.view.state;
    const history = this.view.state.field(historyField, false);
    const isVisited = this.isVisited || (this.memory.left?.isVisited ?? false);
    this.memory.left = { doc, selection, history, scroll: this.view.scrollSnapshot(), isVisited };
    this.view.destroy();
  }
}

/** Many languages read a line in one go, and Markdown a paragraph: where those are long it can take minutes. */
function isSlow({ language }: LanguageSupport, text: string): boolean {
  if (language instanceof StreamLanguage) return /^[^\n]{5000}|(?<!\S)\S{1000}/m.test(text);
  return language.name === 'markdown' && text.split(/\n[ \t]*\n/).some(({ length }) => length > 30_000);
}

/** Without the sign that keeps a change: saving does that. */
function putBackButton(kind: 'reject' | 'accept', act: (event: MouseEvent) => void, goOn: () => void): HTMLElement {
  const button = document.createElement('button');
  button.hidden = kind === 'accept';
  button.textContent = t('putBack');
  button.title = hint({ name: 'putBack', key: 'Alt+U', run() {} });
  // By keyboard it is done at the cursor, and Tab leads on.
  button.tabIndex = -1;
  button.onmousedown = (event) => event.preventDefault();
  button.onclick = (event) => {
    act(event);
    if (!isTouched) goOn();
  };
  // The line beside it is there once all is drawn.
  queueMicrotask(() => {
    const place = button.closest('.cm-deletedChunk');
    const line = place?.querySelector('.cm-deletedLine') ?? place?.nextElementSibling;
    button.parentElement?.style.setProperty('--letters', String(line?.textContent.length ?? 0));
  });
  return button;
}

/** It still takes the keyboard: people read, search and copy with it. */
const readOnly = [EditorState.readOnly.of(true), EditorView.contentAttributes.of({ 'aria-readonly': 'true' })];

const whole = Decoration.line({ class: 'cm-whole' });
const belowGone = Decoration.line({ class: 'cm-belowGone' });
const wholeLines = EditorView.decorations.compute(['doc'], (state) => {
  const marks: Range<Decoration>[] = [];
  for (const { fromA, toA, fromB, toB, endB } of getChunks(state)?.chunks ?? []) {
    const isGone = fromB === toB || state.doc.sliceString(fromB, toB).trim() === '';
    if (isGone) marks.push(belowGone.range(state.doc.lineAt(fromB).from));
    if (fromA !== toA) continue;
    for (let at = fromB; at <= endB; at = state.doc.lineAt(at).to + 1) marks.push(whole.range(at));
  }
  return Decoration.set(marks);
});

/** Opens the lines that are folded at a place. */
function unfold(state: EditorState, place: number): StateEffect<number>[] {
  const effects: StateEffect<number>[] = [];
  for (const marks of state.facet(EditorView.decorations))
    if (typeof marks !== 'function')
      marks.between(place, place, (from, to, { spec }) => {
        if ((spec as { block?: boolean }).block && from < to) effects.push(uncollapseUnchanged.of(from));
      });
  return effects;
}

/** They open for the cursor, which would pass them over, and for what was searched. */
const unfolding = [
  EditorState.transactionExtender.of(({ startState, selection, docChanged }) =>
    selection && !docChanged ? { effects: unfold(startState, selection.main.head) } : null,
  ),
  keymap.of(
    [1, -1].map((way) => ({
      key: way > 0 ? 'ArrowDown' : 'ArrowUp',
      run: (view: EditorView) => {
        const { doc, selection } = view.state;
        const line = doc.lineAt(selection.main.head);
        const next = way > 0 ? line.to + 1 : line.from - 1;
        const effects = next < 0 || next > doc.length ? [] : unfold(view.state, next);
        if (effects.length > 0) view.dispatch({ effects });
        return false;
      },
    })),
  ),
];

