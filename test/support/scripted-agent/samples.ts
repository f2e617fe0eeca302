/*
 * Fixed samples: two Markdown texts, three elicitation schemas that differ in field kinds and
 * required fields, and one small picture.
 */
import type { ElicitationSchema } from '@agentclientprotocol/sdk/unstable';

/**
 * The backticks are escaped because the text sits in a template literal. It ends with a blank
 * line, so whatever is appended starts a new block.
 */
export const MARKDOWN = `## Findings

The **parser** reads \`config.json\` twice; see [the notes](https://example.com/notes).

1. Read the file once
2. Keep the *result*

\`\`\`ts
export function load(path: string): Config {
  const text = readFileSync(path, 'utf8');
  return text ? JSON.parse(text) : {};
}
\`\`\`

| Step | Before | After |
|---|---:|---:|
| Read | 12 ms | 6 ms |
| Parse | 8 ms | 4 ms |

> Half the time, and the same result.

`;

export const PROPOSAL = `## Mend the cart

1. Read \`cart.ts\`
2. Multiply the **price** by the count

Nothing else changes.`;

/**
 * Both ways of listing choices occur: `oneOf` with a title for each value, and a plain `enum` on
 * array items. Nothing is required, so an empty answer fits too.
 */
export const CHOICES: ElicitationSchema = {
  properties: {
    colour: {
      type: 'string',
      title: 'Colour',
      description: 'Which colour?',
      oneOf: [
        { const: 'red', title: 'Red', description: 'Warm' },
        { const: 'blue', title: 'Blue', description: 'Cool' },
      ],
    },
    colour_other: { type: 'string', title: 'Other' },
    sizes: { type: 'array', description: 'Which sizes?', items: { type: 'string', enum: ['S', 'M', 'L'] } },
  },
};

export const SECRET: ElicitationSchema = {
  properties: { token: { type: 'string', description: 'What is the token?', _meta: { isSecret: true } } },
  required: ['token'],
};

/**
 * Only `name` is required; an age may be left out, but if given must be a whole number from 0 up.
 */
export const FORM: ElicitationSchema = {
  type: 'object',
  properties: { name: { type: 'string', title: 'Name' }, age: { type: 'integer', title: 'Age', minimum: 0 } },
  required: ['name'],
};

/** A PNG of one pixel, in base64. */
export const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg==';
