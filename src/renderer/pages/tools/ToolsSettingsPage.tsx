/*
 * Frames the management of MCP servers as a settings page with a translated title and description,
 * and keeps no state of its own.
 */
import { useTranslation } from 'react-i18next';
import { McpServerManagement } from '../../features/mcp-servers/McpServerManagement.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';

export function ToolsSettingsPage() {
  const { t } = useTranslation();
  return (
    <SettingsPageWrapper title={t('settings.tools')} description={t('settings.toolsDescription')}>
      <McpServerManagement />
    </SettingsPageWrapper>
  );
}
