type Rule = [pattern: RegExp, replacement: string];

const SECRET_NAME = String.raw`((?:api[_-]?key|token|password|passwd|secret)\\?["']?\s*[=:]\s*)`;

/** The quotes may be escaped: an error's message often holds the JSON text of an answer that holds JSON text. */
const SECRETS: Rule[] = [
  // Not inside a word, or "task-runner-v2" would pass for a key.
  [/(?<![A-Za-z])sk-[\w.-]{8,}/g, '[REDACTED_KEY]'],
  [/AIza[\w-]{16,}/g, '[REDACTED_KEY]'],
  [/\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/g, '[REDACTED_KEY]'],
  [/\beyJ[\w-]*\.[\w-]+\.[\w-]+/g, '[REDACTED]'],
  [/(Bearer\s+)[\w.+/=-]+/gi, '$1[REDACTED]'],
  [/\b([a-z][a-z0-9+.-]*:\/\/[^:/\s@]+:)[^@\s/]+@/gi, '$1[REDACTED]@'],
  [new RegExp(String.raw`${SECRET_NAME}(\\?["'])(?!\2)(?:\\.|.)+?(\2|$)`, 'gim'), '$1$2[REDACTED]$3'],
  [new RegExp(String.raw`${SECRET_NAME}(?!\\["'])[^\s"',}]+`, 'gi'), '$1[REDACTED]'],
];

const PERSONAL_DATA: Rule[] = [
  [/\b[\w.%+-]+@[A-Za-z0-9.-]+\.[A-Za-z]{2,}\b/g, '[email]'],
  [/(\/(?:Users|home)\/)[^/\s]+/g, '$1[user]'],
  [/([A-Za-z]:\\Users\\)[^\\/\s]+/g, '$1[user]'],
];

/** For an error that is shown or logged. Paths stay, since the person needs them to understand it. */
export function redactSecrets(text: string): string {
  return applyRules(SECRETS, text);
}

/** For an error that may leave this machine: also without e-mail addresses and user names. */
export function redactErrorText(text: string): string {
  return applyRules(PERSONAL_DATA, redactSecrets(text));
}

function applyRules(rules: Rule[], text: string): string {
  return rules.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text);
}
