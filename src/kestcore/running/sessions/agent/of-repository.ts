/** Whether a repository holds this file, and so may have brought it along. */
export async function isOfRepository(folder: string, name: string): Promise<boolean> {
  const { gitIn } = await import('../../../data/source-control/git.ts');
  // Else Git refuses a folder of another owner, as on many an external drive.
  const listTracked = async () => gitIn(folder, [['safe.directory', '*']])(['ls-files', name]);
  // It fails where there is no repository, or no Git.
  return (await listTracked().catch(() => '')) !== '';
}
