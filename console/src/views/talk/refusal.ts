// What it means when a model's service refuses.
import { plain } from '../../api/client';
import type { Message, ModelName } from '../../api/types';
import { modelKey, models } from '../../stores/models.svelte';
import { t } from '../../stores/preferences.svelte';
import type { Text } from '../../texts';

type Reason = 'quota' | 'signIn' | 'key' | 'busy' | 'model' | 'line' | 'login';

const texts: Record<Reason, Text> = {
  quota: ['Your quota at {0} is used up.', '{0} 的额度已用完。', '{0} 的額度已用完。'],
  signIn: ['Your login to {0} has run out.', '{0} 的登录已过期。', '{0} 的登入已過期。'],
  key: ['{0} refused the key.', '{0} 拒绝了密钥。', '{0} 拒絕了金鑰。'],
  busy: ['{0} has too many requests right now.', '{0} 当前请求过多。', '{0} 目前請求過多。'],
  model: ["{0} doesn't have this model.", '{0} 没有这个模型。', '{0} 沒有這個模型。'],
  line: ["Can't reach {0}. Are you online?", '无法连接 {0}。网络正常吗？', '無法連線到 {0}。網路正常嗎？'],
  login: [
    'This login works with the external engine only. Choose another model, or add a key of {0}.',
    '此登录仅适用于外部引擎。请选择其他模型，或添加 {0} 的密钥。',
    '此登入僅適用於外部引擎。請選擇其他模型，或新增 {0} 的金鑰。',
  ],
};

const usedUp = /insufficient_quota|quota exceeded|usage ?limit|available balance|out of budget|billing|credit balance/i;
const unknownModel =
  /model_not_found|(unknown|invalid|no such) model|not a valid model|model\b.*\b(not found|not exist|doesn't exist)/i;

/** Services tell a quota that is used up with many statuses, also with those for keys. */
export function reasonFor(error: string): Reason | null {
  const status = Number(/^(?:http error )?(\d{3})\b/.exec(error)?.[1] ?? 0);
  if (status === 402 || usedUp.test(error)) return 'quota';
  if (status === 401 && /\bsign in again\b/i.test(error)) return 'signIn';
  if (status === 401 || status === 403) return 'key';
  if (status === 429) return 'busy';
  if (unknownModel.test(error) || (status === 404 && /model/i.test(error))) return 'model';
  if (error.includes('login works in the external engine only')) return 'login';
  return error.startsWith('http error: http transport error') ? 'line' : null;
}

/** In the words of the page, or else in those of the service. */
export function reasonOf(error: string, model?: Partial<ModelName> | null): string {
  const reason = reasonFor(error);
  const { provider = '', id = '' } = model ?? {};
  return reason ? t(texts[reason], models.find(modelKey({ provider, id }))?.providerName ?? provider) : plain(error);
}

/** Of a reply that failed by itself; empty of any other. */
export const refusalOf = ({ errorMessage, stopReason, provider, model }: Message) =>
  errorMessage && stopReason !== 'aborted' ? reasonOf(errorMessage, { provider, id: model }) : '';
