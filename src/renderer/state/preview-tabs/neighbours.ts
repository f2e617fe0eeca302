import { useCallback } from 'react';
import { resolveLinkedPath, splitLine } from '../files/document-addresses.ts';
import { useOpenFileInPreview } from './open-file.ts';

/** What a text's relative links open. They start from the folder of `path`, which is the text's own file, if it has one. */
export function useFindNeighbour(path: string | undefined, workspace: string | undefined) {
  const openFile = useOpenFileInPreview(workspace);
  return useCallback(
    (address: string) => {
      const neighbour = path && resolveLinkedPath(path, address);
      return neighbour ? () => void openFile(neighbour, splitLine(address)) : undefined;
    },
    [path, openFile],
  );
}
