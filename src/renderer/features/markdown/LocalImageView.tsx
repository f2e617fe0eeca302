/*
 * Asks the backend for a picture by its path and draws the data that comes back. The outer
 * component settles the path, and the inner one requests it and shows a spinner, the picture, or a
 * failure with a retry.
 */
import { LoaderCircle } from 'lucide-react';
import { useEffect, useState } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { useConversationContext } from '../../state/conversations/conversation-context.ts';
import { joinWorkspacePath } from '../../state/files/workspace-path.ts';
import { AddressedImage, ImageFailure, type ImageProps } from './view/images.tsx';

/** An image given by its path on the backend's machine: absolute, or within the open conversation's workspace. */
export function LocalImageView({ src, ...props }: ImageProps) {
  const workspace = useConversationContext()?.workspace || undefined;
  // Addresses with a scheme and Windows paths such as C:\a.png stay as they are; the single letter
  // in the pattern stands for the drive. Anything else is joined to the workspace, if there is
  // one.
  const path = workspace && !/^(https?|data|file|[a-z]):/i.test(src) ? joinWorkspacePath(workspace, src) : src;
  const [attempt, setAttempt] = useState(0);
  // A changed key mounts a fresh request, so a retry starts from the spinner again and a late
  // answer for an earlier path can't replace the new picture.
  return (
    <ImageRequest
      key={`${attempt}:${workspace}:${path}`}
      src={path}
      workspace={workspace}
      onRetry={() => setAttempt(attempt + 1)}
      {...props}
    />
  );
}

function ImageRequest({
  src: path,
  workspace,
  onRetry,
  ...props
}: ImageProps & { workspace?: string; onRetry(): void }) {
  /** Null when reading failed. */
  const [data, setData] = useState<string | null>();

  useEffect(() => {
    // An empty answer counts as a failure too, or the spinner would stay for good.
    ipcBridge.fs.getImageBase64.invoke({ path, workspace }).then(
      (answer) => setData(answer || null),
      (error: unknown) => {
        console.error('[LocalImageView] Failed to load image:', path, error);
        setData(null);
      },
    );
  }, [path, workspace]);

  if (data) return <AddressedImage src={data} source={path} {...props} />;
  if (data === null) return <ImageFailure onRetry={onRetry} />;
  return (
    <span className="markdown-image-status">
      <LoaderCircle size={14} className="loading" aria-hidden />
      {props.alt}
    </span>
  );
}
