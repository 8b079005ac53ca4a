// What the line above the message box offers. The first that applies stands there; the others wait.
import { api } from '../../api/client';
import type { AppUpdate } from '../../api/types';
import type { Conversation } from '../../stores/conversation.svelte';
import { callsTools } from '../../stores/endings.svelte';
import { equipment } from '../../stores/equipment.svelte';
import { lastPart } from '../../paths';
import { openFolder } from '../../stores/folder.svelte';
import { keep, t } from '../../stores/preferences.svelte';
import { ProjectTrust, startsOf } from '../../stores/project_trust.svelte';
import { sessions } from '../../stores/sessions.svelte';

const ownTexts = {
  answerBroken: ['The answer was cut off.', '回答中断了。', '回答中斷了。'],
  projectUnused: [
    '{0} has its own settings, skills or servers. They are not used yet.',
    '{0} 自带设置、技能或服务器，尚未使用。',
    '{0} 自帶設定、技能或伺服器，尚未使用。',
  ],
} as const;

export interface Offer {
  /** Tells apart what was declined from what comes later. */
  id: string;
  text: string;
  action: string;
  act: () => Promise<unknown>;
  /** What remembers beyond this conversation that nobody wants it. */
  decline?: () => void;
}

export const offers: readonly ((conversation: Conversation) => Offer | null)[] = [
  lostAnswer,
  lostReports,
  unusedProject,
  newTools,
  missingServers,
  newRelease,
];

/** The agent has the tools that there were when it woke. */
function newTools(conversation: Conversation): Offer | null {
  const { agent, isRunning, isLimited } = conversation;
  if (!agent?.equipmentChangedAt || isRunning || isLimited) return null;
  return {
    id: `tools ${agent.equipmentChangedAt}`,
    text: t(['The tools or instructions have changed.', '工具或说明在此对话开始后已更改。', '工具或說明在此對話開始後已變更。']),
    action: t(['Use the new ones', '采用更改', '採用變更']),
    act: () => conversation.reload(),
  };
}

/** Nobody has said yet whether to use what the project brings along. */
function unusedProject(conversation: Conversation): Offer | null {
  const cwd = sessions.find(conversation.id)?.cwd;
  const trust = cwd ? openFolder(cwd).part(ProjectTrust) : null;
  if (!cwd || !trust?.isUnused || !trust.standing || trust.standing.decision !== null) return null;
  const starts = startsOf(trust.standing);
  const answer = async (isTrusted: boolean) => {
    trust.standing = await api.setTrust(cwd, isTrusted);
    if (isTrusted) equipment.changed();
  };
  return {
    id: `trust ${cwd}`,
    text: t(ownTexts.projectUnused, lastPart(cwd)) + (starts && ` ${t('trustStarts', starts)}`),
    action: t(['Use them', '使用', '使用']),
    act: async () => {
      await answer(true);
      if (conversation.agent && !conversation.isRunning && !conversation.isLimited) await conversation.reload();
    },
    decline: () => void answer(false).catch(() => {}),
  };
}

/** An agent tries each server once. */
function missingServers(conversation: Conversation): Offer | null {
  const { servers, isRunning, equippedAt } = conversation;
  if (isRunning || servers.failed.length === 0) return null;
  return {
    id: `servers ${equippedAt} ${servers.failed.join()}`,
    text: t(['No connection to: {0}', '无法连接：{0}', '無法連線：{0}'], servers.failed.join(', ')),
    action: t('tryAgain'),
    act: () => conversation.reload(),
  };
}

let update = $state.raw<AppUpdate | null>(null);
let hasAsked = false;

/** Told where a conversation begins, once for each release. */
function newRelease({ transcript }: Conversation): Offer | null {
  if (transcript.entries.length > 2) return null;
  if (!hasAsked) {
    hasAsked = true;
    // Without an answer there is no news.
    api.appUpdate().then(
      (answer) => (update = answer),
      () => {},
    );
  }
  if (!update?.updateAvailable || localStorage.getItem('corvid-release') === update.latestVersion) return null;
  const { latestVersion, releaseUrl } = update;
  return {
    id: `release ${latestVersion}`,
    text: t(['corvid {0} is available.', 'corvid {0} 已发布。', 'corvid {0} 已發布。'], latestVersion),
    action: t(['See what is new', '查看新内容', '查看新內容']),
    decline: () => keep('corvid-release', latestVersion),
    act: async () => {
      keep('corvid-release', latestVersion);
      if (/^https?:/.test(releaseUrl)) window.open(releaseUrl, '_blank', 'noopener');
      update = null;
    },
  };
}

/** After a crash nothing else would tell that nobody works on it any more. */
function lostAnswer(conversation: Conversation): Offer | null {
  const { transcript, outbox, agent, isRunning, place } = conversation;
  const last = transcript.last;
  if (!agent || isRunning || !last?.id || last.isLive || place !== null || outbox.sending.length > 0) return null;
  const isQuestion = last.message.role === 'user';
  if (!isQuestion && !callsTools(last.message)) return null;
  // Somebody has stopped it.
  if (Object.values(last.runs).some(({ state }) => state === 'cancelled')) return null;
  return {
    id: `lost ${last.id}`,
    text: t(isQuestion ? ['This question has no answer.', '这个问题没有得到回答。', '這個問題沒有得到回答。'] : ownTexts.answerBroken),
    action: t(isQuestion ? ['Ask again', '再问一次', '再問一次'] : 'goOn'),
    act: () => conversation.askAgain(),
  };
}

/** The agent has begun to wait for sub-agents that ended with the program. */
function lostReports(conversation: Conversation): Offer | null {
  const { transcript, agent, isRunning, place } = conversation;
  if (!agent || isRunning || !transcript.last?.id || place !== null) return null;
  // As it was told last: with the call, or by the report.
  const told = new Map<string, boolean>();
  for (const { message, runs } of transcript.entries)
    for (const details of [message.details, ...Object.values(runs).map(({ result }) => result?.details)]) {
      const { sessionId, status, runInBackground } = (details ?? {}) as Record<string, unknown>;
      if (typeof sessionId === 'string')
        told.set(sessionId, runInBackground === true && /^(queued|starting|running)$/.test(String(status)));
    }
  const lost = [...told].filter(([id, isAwaited]) => isAwaited && sessions.find(id)?.relation?.status === 'interrupted');
  if (lost.length === 0) return null;
  return {
    id: `reports ${lost.join()}`,
    text: t(['The sub-agents were cut off.', '子智能体的工作中断了。', '子代理程式的工作中斷了。']),
    action: t('goOn'),
    act: () => conversation.askAgain(),
  };
}
