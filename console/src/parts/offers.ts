// What the line above the message box offers. The first that applies stands there; the others wait.
import type { Conversation } from '../stores/conversation.svelte';
import { t } from '../stores/preferences.svelte';

export interface Offer {
  /** Tells apart what was declined from what comes later. */
  id: string;
  text: string;
  action: string;
  act: () => Promise<unknown>;
}

export const offers: readonly ((conversation: Conversation) => Offer | null)[] = [lostAnswer];

/** After a crash nothing else would tell that nobody works on it any more. */
function lostAnswer(conversation: Conversation): Offer | null {
  const { transcript, outbox, agent, isRunning, place } = conversation;
  const last = transcript.last;
  if (!agent || isRunning || !last?.id || last.isLive || place !== null || outbox.sending.length > 0) return null;
  const isQuestion = last.message.role === 'user';
  if (!isQuestion && last.message.stopReason !== 'toolUse') return null;
  return {
    id: `lost ${last.id}`,
    text: t(isQuestion ? 'answerLost' : 'answerBroken'),
    action: t(isQuestion ? 'askAgain' : 'goOn'),
    act: () => conversation.askAgain(),
  };
}
