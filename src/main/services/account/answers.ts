/*
 * Zod schemas for the JSON that the account service sends back, with two types inferred from them.
 * The client passes a schema along with a call and works with the parsed value, not the raw one:
 * ids become strings, long lists are cut, and some absent fields receive defaults. Keys that a
 * schema does not name are dropped.
 */
import { z } from 'zod';
import { QUOTA_PER_CREDIT } from '../../../common/api/account.ts';

/** What the account service answers. docs/account-service.md tells the same in words. */

const MAX_LISTED = 100;

/**
 * Takes 42 as well as "42" and yields "42" for both, so ids can be compared as strings. An empty
 * string is refused, but the number 0 passes as "0".
 */
const id = z.union([z.string().min(1), z.number()]).transform(String);
/**
 * The cut comes after the check: of 150 items the first 100 remain, yet a malformed item at place
 * 120 still fails the whole list.
 */
const listOf = <Item extends z.ZodType>(item: Item) => z.array(item).transform((items) => items.slice(0, MAX_LISTED));

export const userSchema = z.object({ id, username: z.string() });
export const tokensSchema = z.object({ access_token: z.string().min(1), refresh_token: z.string().min(1) });
export const signInSchema = tokensSchema.extend({ user: userSchema });
export const statusSchema = z.object({ registration: z.enum(['open', 'browser', 'closed']) });
export const failureSchema = z.object({ error: z.object({ code: z.string() }) });

export const profileSchema = z
  .object({ display_name: z.string(), signature: z.string() })
  .transform(({ display_name, signature }) => ({ displayName: display_name, signature }));

const planSchema = z.object({
  id,
  title: z.string(),
  subtitle: z.string().default(''),
  price_amount: z.number(),
  currency: z.string(),
  total_amount: z.number(),
  duration_value: z.number(),
});

/**
 * A service that states another quota per credit fails the parse, while one that leaves it out is
 * taken to use `QUOTA_PER_CREDIT`.
 */
export const walletSchema = z.object({
  quota_per_credit: z.literal(QUOTA_PER_CREDIT).default(QUOTA_PER_CREDIT),
  wallet_quota: z.number(),
  subscriptions: listOf(
    z.object({
      subscription: z.object({
        id,
        plan_id: id,
        amount_total: z.number(),
        amount_used: z.number(),
        end_time: z.number(),
      }),
      plan: planSchema.optional(),
    }),
  ),
  plans: listOf(planSchema),
  redemption_enabled: z.boolean(),
  online_payment_enabled: z.boolean().default(false),
});

export const recordsSchema = z.object({
  items: listOf(
    z.object({
      id,
      created_at: z.number(),
      quota: z.number(),
      title: z.string().optional(),
      task_id: z.string().optional(),
      source: z.enum(['plan', 'wallet']).optional(),
      state: z.enum(['settled', 'reserved', 'refunded']).optional(),
    }),
  ),
  has_more: z.boolean().default(false),
});

export const admissionSchema = z.object({
  canStart: z.boolean(),
  reason: z.string(),
  walletQuota: z.number(),
  reservedQuota: z.number().optional(),
  inFlightQuota: z.number().optional(),
  estimatedQuota: z.number().optional(),
  minStartQuota: z.number().optional(),
  policyVersion: id.optional(),
});

export const modelSchema = z.object({
  id: z.string().min(1),
  name: z.string().min(1),
  kind: z.enum(['text', 'image', 'video']),
});
export const modelsSchema = z.object({ items: z.array(modelSchema) });
export const budgetSchema = z.object({ id, reserved_quota: z.number(), model_calls: z.number().int() });
export const quoteSchema = z.object({ quota: z.number().nonnegative(), affordable: z.boolean() });

export type Tokens = z.infer<typeof tokensSchema>;
export type AccountModel = z.infer<typeof modelSchema>;
