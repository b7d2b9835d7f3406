export {
  CHAT_MODEL_OPTIONS,
  type ChatModelOption,
  findChatModelOption,
  resolveDefaultChatModels,
  resolveSelectedChatModel,
} from "./chatModels.ts";
export { ModelProviderIcon } from "./ModelProviderIcon.tsx";
export {
  type ModelPreset,
  modelPresetsSlice,
  modelPresetsStore,
  readModelPresetsState,
  type UserModelPresets,
  useModelPresetsState,
} from "./modelPresetsSlice.ts";
export { getModelEffortChoices } from "./presetOverrides.ts";
