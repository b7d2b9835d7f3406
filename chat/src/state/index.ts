export { ChatRuntimeProvider, useChatSessionRegistry } from "./ChatRuntimeProvider.tsx";
export { chatActivitySlice, chatActivityStore } from "./chatActivitySlice.ts";
export { countPendingCommandsByProject } from "./chatCommands.ts";
export { ChatSessionRegistry } from "./chatSessionRegistry.ts";
export { chatSlice, chatStore } from "./chatSlice.ts";
export { composerAttachmentsSlice } from "./composerAttachmentsSlice.ts";
export { listPendingChatCommands } from "./localChatClient.ts";
export { useChatStreamCapacity } from "./useChatStreamCapacity.ts";
