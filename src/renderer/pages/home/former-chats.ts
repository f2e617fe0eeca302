import { fieldsOf, itemsOf, textOf } from '../../../common/values.ts';
import { takeLeft } from '../../base/platform/written-store.ts';
import { splitChatFileRefs } from '../../features/composer/send-files.ts';
import { isFileRef } from '../../state/files/file-ref.ts';
import { readHandChoices } from './choices/resolve-choices.ts';

/**
 * The chats of a version that kept what was written on the home page in stores of its own. The one on the page comes
 * last.
 */
export function takeFormerChats() {
  const aside = itemsOf(takeLeft('orvel.home-set-aside')).map((left) => readFormerChat(fieldsOf(left), true));
  const draft = takeLeft('orvel.home-draft');
  const choices = takeLeft('orvel.home-choices');
  return draft ? [...aside, readFormerChat({ draft, choices }, false)] : aside;
}

function readFormerChat({ draft, choices: left }: Record<string, unknown>, isUnseen: boolean) {
  const { input, files, dir, isPrefill } = fieldsOf(draft);
  const { uploadFiles: uploadFile, atPath } = splitChatFileRefs(itemsOf(files).filter(isFileRef));
  const words = { content: isPrefill === true ? '' : (textOf(input) ?? ''), uploadFile, atPath };
  const choices = readHandChoices(left);
  return { words, choices, askedId: choices.assistantId, dir: textOf(dir) ?? '', isUnseen };
}
