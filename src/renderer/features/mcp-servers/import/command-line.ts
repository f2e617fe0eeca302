const MCP_LAUNCHER_COMMANDS = ['npx', 'pnpx', 'bunx', 'uvx', 'uv', 'node', 'python', 'python3', 'deno'];

/** Documentation often writes a launcher and its arguments as one command. Any other command may be a path with blanks. */
export function splitMcpCommandLine(command: string, args: string[] = []): { command: string; args: string[] } {
  const [firstWord = ''] = command.trim().split(/\s/, 1);
  const isLauncher = MCP_LAUNCHER_COMMANDS.includes(firstWord.replace(/^['"]|['"]$/g, ''));
  const [program, ...rest] = isLauncher && args.length === 0 ? splitShellWords(command) : [];
  return program !== undefined && rest.length > 0 ? { command: program, args: rest } : { command, args };
}

/** A backslash escapes only a quote, a blank or a backslash, so that paths of Windows stay whole. */
function splitShellWords(text: string): string[] {
  const words: string[] = [];
  let word = '';
  let quote: string | undefined;
  for (let index = 0; index < text.length; index++) {
    const character = text.charAt(index);
    if (character === '\\' && quote !== "'" && /['"\s\\]/.test(text.charAt(index + 1))) word += text.charAt(++index);
    else if (character === quote) quote = undefined;
    else if (quote) word += character;
    else if (character === '"' || character === "'") quote = character;
    else if (/\S/.test(character)) word += character;
    else {
      words.push(word);
      word = '';
    }
  }
  return [...words, word].filter(Boolean);
}
