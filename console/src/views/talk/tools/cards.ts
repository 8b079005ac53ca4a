// How the cards of the agent's tools look: a row for each tool. One without a row shows its name and all it was given.
import type { Component } from 'svelte';
import type { ToolCallBlock } from '../../../api/types';
import { t } from '../../../stores/preferences.svelte';
import { sessions } from '../../../stores/sessions.svelte';
import type { ToolRun } from '../../../stores/transcript.svelte';
import type { Text } from '../../../texts';
import Command from './Command.svelte';
import Edit from './Edit.svelte';
import { countChanges, countFound, countLines, text } from './given';
import Subagent from './Subagent.svelte';
import Written from './Written.svelte';

/** One use of a tool. */
export interface Call {
  /** The conversation that it belongs to. */
  session: string;
  given: Record<string, unknown>;
  state: ToolRun['state'];
  /** The words of its result, also while it grows. */
  output: string;
  details: unknown;
  /** Where all of the output can be fetched, when it was too long for the agent. */
  wholeOutput: string;
}

export interface ToolCard {
  /** What it does, in plain words. */
  name: Text;
  /** What it counts as where many steps are told in one line. */
  kind?: 'change' | 'command' | 'search' | 'read' | 'subagent';
  /** What it was given, in one line. */
  subject: (given: Call['given']) => string;
  /** What came of it, or has so far, in a few words. */
  sum?: (call: Call) => string;
  /** How many lines came and went. */
  figures?: (call: Pick<Call, 'details' | 'state'>) => { added: number; removed: number };
  /** Whether somebody has stopped what the call was for. */
  wasStopped?: (details: unknown) => boolean;
  /** What ends well stays folded otherwise. */
  opens?: 'always' | 'until the agent goes on';
  /** The subject is the path of a file. */
  opensFile?: boolean;
  /** What an open card shows; when left out, all that was given, and the output. */
  Body?: Component<{ call: Call; subject: string }>;
}

const path = (given: Call['given']) => text(given.path);

/** In the background a sub-agent works on when the call is over. */
function isAtWork(details: unknown): boolean {
  const id = (details as { sessionId?: string } | null | undefined)?.sessionId;
  return id !== undefined && sessions.running.has(id);
}

const wasAborted = (details: unknown) => (details as { status?: string } | null | undefined)?.status === 'aborted';

export const cards: Record<string, ToolCard> = {
  bash: {
    kind: 'command',
    name: ['Command', '命令', '指令'],
    subject: ({ command }) => text(command),
    opens: 'until the agent goes on',
    Body: Command,
  },
  read: { kind: 'read', name: ['Read', '读取', '讀取'], subject: path, opensFile: true, sum: countFound },
  write: {
    kind: 'change',
    name: ['Write', '写入', '寫入'],
    subject: path,
    opensFile: true,
    sum: ({ given }) => countLines(text(given.content)),
    Body: Written,
  },
  edit: {
    kind: 'change',
    name: ['Edit', '编辑', '編輯'],
    subject: path,
    opensFile: true,
    figures: countChanges,
    opens: 'always',
    Body: Edit,
  },
  grep: {
    kind: 'search',
    name: ['Search', '搜索', '搜尋'],
    subject: ({ pattern, path }) => [pattern, path].map(text).filter(Boolean).join(' · '),
    sum: countFound,
  },
  find: {
    kind: 'search',
    name: ['Find files', '查找文件', '尋找檔案'],
    subject: ({ pattern }) => text(pattern),
    sum: countFound,
  },
  subagent: {
    kind: 'subagent',
    name: ['Sub-agent', '子智能体', '子代理程式'],
    subject: ({ description, subagent_type }) => [description, subagent_type].map(text).filter(Boolean).join(' · '),
    sum: ({ state, details }) => (state === 'done' && isAtWork(details) ? t('works') : ''),
    wasStopped: wasAborted,
    opens: 'until the agent goes on',
    Body: Subagent,
  },
  get_subagent_result: {
    name: ['Result of a sub-agent', '子智能体结果', '子代理程式結果'],
    subject: () => '',
    wasStopped: wasAborted,
    Body: Subagent,
  },
  steer_subagent: {
    name: ['Word to a sub-agent', '给子智能体的消息', '給子代理程式的訊息'],
    subject: ({ message }) => text(message),
    Body: Subagent,
  },
  ls: { kind: 'search', name: ['List', '列出', '列出'], subject: ({ path }) => text(path) || '.', sum: countFound },
};

export const cardOf = (tool: string) => (Object.hasOwn(cards, tool) ? cards[tool] : undefined);

/** It went well, and nothing goes on because of it. */
export function isOver({ name }: ToolCallBlock, { state, result }: ToolRun): boolean {
  if (state !== 'done') return false;
  const card = cardOf(name);
  if (!card?.wasStopped) return true;
  return !card.wasStopped(result?.details) && !isAtWork(result?.details);
}
