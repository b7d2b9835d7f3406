import { agentRunChannels } from "./agentRunChannels.ts";
import { assetChannels } from "./assets.ts";
import { transferChannels } from "./assetTransfers.ts";
import { catalogChannels } from "./catalog.ts";
import { chatActivityChannels } from "./chatActivity.ts";
import { chatChannels } from "./chats.ts";
import { conflictChannels } from "./conflicts.ts";
import { mutationChannels } from "./mutations.ts";
import { stateChannels } from "./projectState.ts";
import { publicationChannels } from "./publication.ts";
import { recoveryChannels } from "./recovery.ts";
import { runChangeChannels } from "./runChanges.ts";
import { syncChannels } from "./sync.ts";

/** The page's ways to the store: each is answered by the store's operation of the same name. */
export const localProjectRepositoryChannels = {
  ...stateChannels,
  ...agentRunChannels,
  ...mutationChannels,
  ...syncChannels,
  ...conflictChannels,
  ...recoveryChannels,
  ...assetChannels,
  ...catalogChannels,
  ...publicationChannels,
  ...chatChannels,
  ...chatActivityChannels,
  ...runChangeChannels,
};

/** Everything that the page asks about the projects on this device. */
export const localProjectEdge = { ...localProjectRepositoryChannels, ...transferChannels };
