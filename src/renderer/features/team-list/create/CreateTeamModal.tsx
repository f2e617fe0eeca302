import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Team } from '../../../../common/records/team.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { confirmLoss, useHeldPage } from '../../../base/forms/unsaved.ts';
import { Button, Input, toast } from '../../../base/kit/index.ts';
import { makeOnce } from '../../../base/transport/make-once.ts';
import { generateId } from '../../../base/values/id.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { formatConversationCreateError } from '../../../state/failures/word.ts';
import { WorkspaceFolderPicker } from '../../workspace-picker/WorkspaceFolderPicker.tsx';
import { type TeamAssistantOption, toMemberSpec, useTeamSelectableAssistants } from '../assistant-options.ts';
import { TeamAssistantPicker, TeamAssistantPickerPopover } from '../TeamAssistantPicker.tsx';
import styles from './create.module.css';
import { type MemberPick, TeamMemberDraftList } from './TeamMemberDraftList.tsx';

const createTeamOnce = makeOnce({
  create: ipcBridge.team.create.invoke,
  find: (id) => ipcBridge.team.get.invoke({ id }),
});

/** Open for as long as it is mounted, so that each opening starts with a fresh form. */
export function CreateTeamModal({ onCreated, onClosed }: { onCreated(team: Team): void; onClosed(): void }) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const assistants = useTeamSelectableAssistants();
  const [phase, setPhase] = useState<'open' | 'saving' | 'created' | 'closing'>('open');
  const [name, setName] = useState('');
  const [workspace, setWorkspace] = useState('');
  const [members, setMembers] = useState<MemberPick[]>([]);
  const [chosenLeader, setLeader] = useState<MemberPick>();
  const leader = members.find((member) => member === chosenLeader) ?? members[0];
  // One pick or one word is soon made again, and not worth a question.
  const hasLoss = [name.trim(), workspace, ...members].filter(Boolean).length > 1;
  const wasLeft = useRef(false);
  const isOpen = phase === 'open' || phase === 'saving';
  useHeldPage(() => isOpen && hasLoss);
  const add = (assistant: TeamAssistantOption) => setMembers([...members, { selectionId: generateId(), assistant }]);

  function leave(): void {
    wasLeft.current = true;
    setPhase('closing');
  }

  async function submit(): Promise<void> {
    if (phase !== 'open') return;
    if (!name.trim()) return toast.warning(t('team.create.nameRequired'));
    if (!leader) return toast.warning(t('team.create.selectAtLeastOneMember'));
    setPhase('saving');
    try {
      const specs = members.map((member) => toMemberSpec(member.assistant, member === leader ? 'leader' : 'teammate'));
      const team = await createTeamOnce({ name, workspace, agents: await Promise.all(specs) });
      // Who has closed the dialog meanwhile may be typing elsewhere.
      if (wasLeft.current) return;
      onCreated(team);
      setPhase('created');
    } catch (error) {
      const chosen = members.map(({ assistant }) => assistant);
      toast.error(formatConversationCreateError(error, t, chosen));
      setPhase((current) => (current === 'saving' ? 'open' : current));
    }
  }

  const addButton = (
    <TeamAssistantPickerPopover
      assistants={assistants}
      onSelect={(option, close) => {
        add(option);
        close();
      }}
      renderTrigger={(trigger) => (
        <Button size="small" {...trigger}>
          {t('team.addMember.title')}
        </Button>
      )}
    />
  );

  return (
    <KestModal
      visible={isOpen}
      // What is typed next is for the team, and on the button that has opened this, a blank would open it again.
      focusable={{ focusTriggerAfterClose: phase !== 'created' }}
      variant="standard"
      style={{ width: isMobile ? 'calc(100vw - 32px)' : 'min(900px, 100vw - 72px)' }}
      header={{ title: t('team.create.title'), subtitle: t('team.create.subtitle'), showClose: true }}
      okText={t('team.create.confirm')}
      okButtonProps={{ disabled: !name.trim() || !leader }}
      confirmLoading={phase === 'saving'}
      onOk={submit}
      onCancel={() => confirmLoss(hasLoss, leave)}
      afterClose={onClosed}
    >
      <div className={isMobile ? styles.narrow : styles.wide}>
        {!isMobile && (
          <section className={styles.pane}>
            <div className={styles.heading}>
              <h3>{t('team.create.allAssistantsWithCount', { count: assistants.length })}</h3>
            </div>
            <TeamAssistantPicker assistants={assistants} onSelect={add} />
          </section>
        )}
        <section className={styles.pane}>
          <TeamMemberDraftList
            members={members}
            leader={leader}
            onLeaderChange={setLeader}
            onRemove={(removed) => setMembers(members.filter((member) => member !== removed))}
            headerAction={isMobile && addButton}
          />
          <div className={styles.form}>
            <Field
              label={t('team.create.nameLabel')}
              aside={
                <span className={styles.required} aria-hidden>
                  *
                </span>
              }
            >
              {(control) => (
                <Input
                  {...control}
                  required
                  dir="auto"
                  readOnly={phase !== 'open'}
                  value={name}
                  placeholder={t('team.create.namePlaceholder')}
                  onChange={(event) => setName(event.target.value)}
                  onPressEnter={() => submit()}
                />
              )}
            </Field>
            <Field label={t('team.create.workspaceLabel')}>
              {() => (
                <WorkspaceFolderPicker
                  value={workspace}
                  onChange={setWorkspace}
                  placeholder={t('team.create.selectFolder')}
                  recentLabel={t('team.create.recentLabel')}
                  chooseDifferentLabel={t('team.create.chooseDifferentFolder')}
                />
              )}
            </Field>
          </div>
        </section>
      </div>
    </KestModal>
  );
}
