import type { CreditAdmission } from '../../../common/api/account.ts';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isManagedProviderId } from '../../../common/records/model.ts';
import { formatCredits } from '../../state/account/credits.ts';
import { ADMISSION_REFUSED } from '../../state/failures/word.ts';

type Wording = [english: string, chinese: string];

const REFUSALS: Record<string, Wording> = {
  NO_MODEL_CONFIG: ['This model is not configured for your account.', '账号未配置当前模型，请切换模型或联系管理员。'],
  NO_CAPABILITY: ['This model does not support text conversations.', '当前模型不支持文字会话，请切换模型。'],
  NO_POLICY: ['This model has no billing policy.', '当前模型没有可用的计费策略，请联系管理员。'],
  TASK_LIMIT: [
    'This task reached its execution limit. Continue it or start a new task.',
    '本次任务的执行次数已用完，请继续任务或开始新任务。',
  ],
};
const UNKNOWN_REFUSAL: Wording = [
  'Model and credit availability could not be checked.',
  '暂时无法确认模型和积分状态，请稍后重试。',
];

/** The account pays for what Codex uses, and for the models of its own providers. */
export function findBilledModel(
  backend: string | undefined,
  model: string | undefined,
  providerId?: string,
): string | undefined {
  return backend === 'codex' || isManagedProviderId(providerId) ? model : undefined;
}

/** Fails, with a sentence for the person, only when the account refuses the model in so many words. */
export async function assertCreditAdmission(model: string | undefined, locale: string): Promise<void> {
  if (!model) return;
  const answer = await ipcBridge.rezuAccount.commerce
    .invoke({ kind: 'admission', input: { model, capability: 'text' } })
    // A check that cannot be made must not keep a message back.
    .catch(() => undefined);
  if (answer?.success && answer.admission?.canStart === false) {
    const refusal = new Error(formatCreditAdmissionMessage(answer.admission, locale));
    throw Object.assign(refusal, { code: ADMISSION_REFUSED });
  }
}

export function formatCreditAdmissionMessage(admission: CreditAdmission, locale: string): string {
  const [english, chinese] =
    admission.reason === 'INSUFFICIENT_FOR_ESTIMATE'
      ? describeShortfall(admission, locale)
      : (REFUSALS[admission.reason ?? ''] ?? UNKNOWN_REFUSAL);
  return locale.startsWith('zh') ? chinese : english;
}

function describeShortfall(admission: CreditAdmission, locale: string): Wording {
  const { minStartQuota = 0, estimatedQuota = 0, walletQuota = 0 } = admission;
  const needed = formatCredits(Math.max(minStartQuota, estimatedQuota), locale);
  const available = formatCredits(Math.max(walletQuota, 0), locale);
  return [
    `This call needs about ${needed} credits; ${available} are available.`,
    `本次调用预计需要 ${needed} 积分，当前可用 ${available} 积分。`,
  ];
}
