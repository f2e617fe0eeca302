import { type ComponentType, createElement } from 'react';
import { useLocation, useParams } from 'react-router';
import { authStore } from '../../base/auth/session.ts';
import { HOME_PATH } from '../../base/navigation/navigation.ts';
import { lazyView } from '../../base/react/lazy-view.ts';
import { GuidPage } from '../../pages/home/GuidPage.tsx';
import { earlyChats } from '../../state/messages/early-chat.ts';

// Every page but the first is a lazy view, so that its code is fetched only when its route is first shown.
const SkillCenterPage = lazyView(() => import('../../pages/skills/SkillCenterPage.tsx'), 'SkillCenterPage');
const SkillDetailPage = lazyView(() => import('../../pages/skills/SkillDetailPage.tsx'), 'SkillDetailPage');
const SkillsHubSettings = lazyView(() => import('../../pages/skills/SkillsHubSettings.tsx'), 'SkillsHubSettings');

export const LoginPage = lazyView(() => import('../../pages/login/LoginPage.tsx'), 'LoginPage');

/** The pages behind the sign-in, by path. A page reads its own parameters. */
export const PAGES: Record<string, ComponentType> = {
  '/guid': GuidPage,
  '/canvas': lazyView(() => import('../../pages/canvas/CanvasPage.tsx'), 'CanvasPage'),
  '/conversation/:id': withEarlyMessages(
    lazyView(() => import('../../pages/conversation/ConversationPage.tsx'), 'ConversationPage'),
  ),
  '/team/:id': lazyView(() => import('../../pages/team/TeamPage.tsx'), 'TeamPage'),
  '/assistants': lazyView(() => import('../../pages/assistants/AssistantManagement.tsx'), 'AssistantManagement'),
  '/skills': SkillCenterPage,
  '/skills/market': SkillCenterPage,
  '/skills/connectors': SkillCenterPage,
  '/skills/import-history': SkillCenterPage,
  '/skills/detail/:skillName': SkillDetailPage,
  '/scheduled': lazyView(() => import('../../pages/schedules/ScheduledTasksPage.tsx'), 'ScheduledTasksPage'),
  '/scheduled/:job_id': lazyView(() => import('../../pages/schedules/TaskDetailPage.tsx'), 'TaskDetailPage'),
  '/settings/account': byEdition(
    lazyView(() => import('../../pages/settings/AccountSettings.tsx'), 'AccountSettings'),
    lazyView(() => import('../../pages/account/ProfilePage.tsx'), 'ProfilePage'),
  ),
  '/settings/commerce': byEdition(
    lazyView(() => import('../../pages/settings/CommerceSettings.tsx'), 'CommerceSettings'),
    lazyView(() => import('../../pages/account/CreditsPage.tsx'), 'CreditsPage'),
  ),
  '/settings/skills': SkillsHubSettings,
  '/settings/skills/import-history': SkillsHubSettings,
  '/settings/skills/detail/:skillName': SkillDetailPage,
  '/settings/tools': lazyView(() => import('../../pages/tools/ToolsSettingsPage.tsx'), 'ToolsSettingsPage'),
  '/settings/appearance': lazyView(() => import('../../pages/settings/AppearanceSettings.tsx'), 'AppearanceSettings'),
  '/settings/webui': lazyView(() => import('../../pages/webui/WebuiSettings.tsx'), 'WebuiSettings'),
  '/settings/pet': lazyView(() => import('../../pages/settings/PetSettings.tsx'), 'PetSettings'),
  '/settings/archived': lazyView(() => import('../../pages/archive/ArchivedItemsPage.tsx'), 'ArchivedItemsPage'),
  '/settings/system': lazyView(() => import('../../pages/settings/SystemSettings.tsx'), 'SystemSettings'),
  '/settings/memory': lazyView(() => import('../../pages/settings/MemorySettings.tsx'), 'MemorySettings'),
  '/settings/ext/:tabId': lazyView(
    () => import('../../pages/settings/ExtensionSettingsPage.tsx'),
    'ExtensionSettingsPage',
  ),
  '/test/components': lazyView(() => import('../../pages/showcase/TestShowcase.tsx'), 'TestShowcase'),
};

/** The requests set out with the one for the page's code, which drawing the lazy view sends. */
function withEarlyMessages(page: ComponentType): ComponentType {
  return () => {
    const { id } = useParams();
    const { key } = useLocation();
    if (id) earlyChats.open(id, key);
    return createElement(page);
  };
}

/** The edition is known before the first page shows, and stays. */
function byEdition(plain: ComponentType, ofAccount: ComponentType): ComponentType {
  return () => createElement(authStore.get().commercial ? ofAccount : plain);
}

export type RedirectTarget = string | ((query: URLSearchParams) => string);

/** Former addresses, and where any unknown one leads. */
export const REDIRECTS: Record<string, RedirectTarget> = {
  '/': HOME_PATH,
  '/settings': '/settings/account',
  '/settings/model': '/settings/commerce',
  '/settings/assistants': '/assistants',
  '/settings/agent': '/settings/account',
  '/settings/agent/:id/repair': '/settings/account',
  '/settings/capabilities': (query) => (query.get('tab') === 'tools' ? '/settings/tools' : '/settings/skills'),
  '/settings/capabilities/skills/import-history': '/settings/skills/import-history',
  '/settings/skills-hub': '/settings/skills',
  '/settings/display': '/settings/appearance',
  '/settings/about': '/settings/system',
  '*': HOME_PATH,
};
