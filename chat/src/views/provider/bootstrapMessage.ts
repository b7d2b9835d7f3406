import type { ChatMessage } from "../../session/chatMessage.ts";

// The first message of a new chat is shown at once, while the chat is still being made and its messages are loaded.

const isOptimisticBootstrapMessage = ({ metadata }: ChatMessage): boolean => metadata?.isOptimisticBootstrap === true;

export const hasOptimisticBootstrapMessage = (messages: readonly ChatMessage[]): boolean =>
  messages.some(isOptimisticBootstrapMessage);

export function optimisticBootstrapMessage(text: string, id: string | null | undefined): ChatMessage | null {
  const said = text.trim();
  if (!said || !id) return null;
  return { id, role: "user", parts: [{ type: "text", text: said }], metadata: { isOptimisticBootstrap: true } };
}

export const withOptimisticMessage =
  (text: string, messageId: string) =>
  (messages: readonly ChatMessage[]): readonly ChatMessage[] => {
    const message = optimisticBootstrapMessage(text, messageId);
    return message && !messages.some(({ id }) => id === messageId) ? [...messages, message] : messages;
  };

export const withoutOptimisticMessage =
  (messageId: string) =>
  (messages: readonly ChatMessage[]): readonly ChatMessage[] =>
    messages.filter((message) => message.id !== messageId || !isOptimisticBootstrapMessage(message));

/** Only the first message of a new chat needs no messages before it. */
export const canSendWhileMessagesLoad = (
  loading: boolean,
  messages: readonly ChatMessage[],
  request: { readonly messageId?: string | undefined },
  sessionMessages?: readonly ChatMessage[],
): boolean => !loading || (!!request.messageId && hasOptimisticBootstrapMessage(sessionMessages ?? messages));

/** Nothing is stored yet of what is shown. */
export const keepsOptimisticBootstrap = (
  loadedMessages: readonly ChatMessage[],
  shownMessages: readonly ChatMessage[],
): boolean => loadedMessages.length === 0 && hasOptimisticBootstrapMessage(shownMessages);
