/*
 * Connects the skill channels of the IPC bridge to the market service and the file service. Both
 * are imported when a request needs them, so registering the providers loads neither. Market
 * requests share one service, while a file request gets a fresh one.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { MarketCallResult } from '../../../common/records/skill-market.ts';
import type { MarketService } from './service.ts';

const loadFiles = async () => (await import('./skill-files.ts')).createSkillFileService();

export function provideSkills(): void {
  const { fs, skillMarket } = ipcBridge;
  let market: MarketService | undefined;

  async function askMarket<Data>(ask: (market: MarketService) => Promise<Data>): Promise<MarketCallResult<Data>> {
    const { createMarketService, marketResult, readMarketSettings } = await import('./service.ts');
    // Nothing is awaited between the test and the assignment, so two first requests at once still
    // share one service, with the environment read once.
    market ??= createMarketService({
      settings: readMarketSettings(process.env),
      listInstalled: () => fs.listAvailableSkills.invoke(),
      importSkill: (skill_path) => fs.importSkills.invoke({ skill_path }),
    });
    return marketResult(ask(market));
  }

  skillMarket.list.provider((request) => askMarket(({ list }) => list(request)));
  skillMarket.detail.provider((identity) => askMarket(({ detail }) => detail(identity)));
  skillMarket.install.provider((request) => askMarket(({ install }) => install(request)));

  fs.listSkillFiles.provider(async ({ skill_location }) => (await loadFiles()).list(skill_location));
  fs.readSkillFile.provider(async (file) => (await loadFiles()).read(file.skill_location, file.relative_path));
}
