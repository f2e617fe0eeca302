import { withoutAbsent } from '../../../common/values.ts';

const MAX_MESSAGE_LENGTH = 2_000;
const MAX_STACK_LENGTH = 8_000;

/** Never throws, whatever was thrown. */
export function describeUncaughtError(value: unknown, origin: string) {
  try {
    const { name, code, syscall, errno, stack }: Record<string, unknown> = Object(value);
    return withoutAbsent({
      origin,
      valueType: value instanceof Error ? 'error' : value === null ? 'null' : typeof value,
      name: typeof name === 'string' ? name : 'UnknownError',
      message: describeMessage(value).slice(0, MAX_MESSAGE_LENGTH),
      code: typeof code === 'string' ? code : undefined,
      syscall: typeof syscall === 'string' ? syscall : undefined,
      errno: typeof errno === 'number' ? errno : undefined,
      stack: typeof stack === 'string' ? stack.slice(0, MAX_STACK_LENGTH) : undefined,
    });
  } catch {
    // A getter or a proxy of the thrown value threw in turn.
    return { origin, valueType: 'unknown', name: 'UnknownError', message: '[failed to describe thrown value]' };
  }
}

export function describeMessage(value: unknown): string {
  const { message }: Record<string, unknown> = Object(value);
  if (typeof message === 'string') return message;
  try {
    return Object(value) === value ? Object.prototype.toString.call(value) : String(value);
  } catch {
    // The type is all that can be said of such a value.
    return `[unserializable ${typeof value}]`;
  }
}
