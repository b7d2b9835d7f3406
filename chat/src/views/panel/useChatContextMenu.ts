/*
 * Offers the menu for right-clicks in the chat: copy items for what lies under the pointer, a new
 * chat, and renaming or deleting the current one. The builder is registered once for the "chat"
 * area and reads the chat through a ref when the menu is built. What can be copied depends on the
 * click, so the handler works it out there and passes it along as the payload. The other handlers
 * mark the chat as the selected area.
 */
import { shellStore } from "@corvane/page/appState";
import { attemptOrTell } from "@corvane/page/log";
import type { PlatformAdapter } from "@corvane/page/session";
import { requestRename, useLatest, usePlatformAdapter } from "@corvane/page/ui";
import {
  type ContextMenuBuilder,
  type ContextMenuItem,
  useContextMenuArea,
  useWorkspaceContextMenu,
} from "@corvane/page/ui/menu/contextMenu";
import { type MouseEvent, type PointerEvent, useState } from "react";
import { type ChatContextValue, useChatContext } from "../provider/chatContext.ts";
import { type ChatCopyMenuItem, chatCopyMenuItemsForMessage } from "../transcript/copy/copyMenuItems.ts";
import { copyTextToClipboard } from "../transcript/copy/copyText.ts";
import { useStartNewChat } from "./newChat/useStartNewChat.ts";

type CurrentChat = Pick<ChatContextValue, "currentChatId" | "availableChats" | "updateChat" | "deleteChat">;

/** The menu of right-clicks in the chat. The handlers belong on the panel. */
export function useChatContextMenu() {
  const chat = useChatContext();
  const { openMenu } = useWorkspaceContextMenu();
  const { notify } = usePlatformAdapter();
  const latest = useLatest({ chat, notify, startNewChat: useStartNewChat() });
  // Made once by the state initializer, so the registered builder keeps its identity across
  // renders. It must read latest.current inside; anything taken from the render directly would
  // stay as it was at the first one.
  const [buildMenu] = useState(
    (): ContextMenuBuilder =>
      ({ closeMenu, payload }) => {
        const copyItems = (payload ?? []) as readonly ChatCopyMenuItem[];
        // Closes the menu first, so the rename dialog doesn't have to share the screen with it.
        const after = (run: () => unknown) => () => {
          closeMenu();
          void run();
        };
        const items: ContextMenuItem[] = [
          ...copyItems.map(({ id, label, text, command }) => ({
            id,
            label,
            command,
            // Unlike the other items, this one closes the menu only once the copying has resolved.
            onSelect: () => void copyTextToClipboard(text).then(closeMenu),
          })),
          { id: "chat-new", label: "New chat", onSelect: after(latest.current.startNewChat) },
          ...currentChatItems(latest.current, after),
        ];
        return [{ id: "chat", title: "Chat", items }];
      },
  );
  useContextMenuArea("chat", buildMenu);

  const selectArea = () => shellStore.getState().setSelectedContextArea("chat");
  return {
    onPointerDownCapture({ button }: PointerEvent) {
      if (button === 0) selectArea();
    },
    onFocusCapture: selectArea,
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
      event.stopPropagation();
      const payload = copyItemsAt(event.target as Element, chat.messages);
      openMenu({ area: "chat", x: event.clientX, y: event.clientY, payload });
    },
  };
}

function currentChatItems(
  { chat, notify }: { readonly chat: CurrentChat; readonly notify: PlatformAdapter["notify"] },
  after: (run: () => unknown) => () => void,
): ContextMenuItem[] {
  const { currentChatId: chatId, availableChats, updateChat, deleteChat } = chat;
  // A missing, null or empty title reads "New Chat" here, also as the initial value of the rename
  // dialog.
  const title = availableChats.find(({ id }) => id === chatId)?.title || "New Chat";
  const disabled = !chatId;
  async function rename() {
    const name = await requestRename({
      title: "Rename chat",
      label: "Chat name",
      initialValue: title,
      allowEmpty: true,
    });
    // Null means that nothing is to change, whereas an empty name is an answer: "  " is trimmed
    // and stored as null, which brings back the default title. The chat is the one that was
    // current when the menu was built, even if another has been opened since.
    if (!chatId || name === null) return;
    await attemptOrTell(notify, "The chat couldn’t be renamed.", () =>
      updateChat(chatId, { title: name.trim() || null }),
    );
  }
  const remove = () => attemptOrTell(notify, "The chat couldn’t be deleted.", async () => chatId && deleteChat(chatId));
  return [
    { id: "chat-rename", label: "Rename current chat", disabled, onSelect: after(rename) },
    {
      id: "chat-delete",
      label: "Delete current chat",
      disabled,
      danger: true,
      onSelect: after(remove),
    },
  ];
}

function copyItemsAt(target: Element, messages: ChatContextValue["messages"]): ChatCopyMenuItem[] {
  // A click between messages finds no id; then no message is passed on, and only the selection can
  // give something to copy.
  const messageId = target.closest<HTMLElement>("[data-chat-message-id]")?.dataset.chatMessageId;
  const selection = getSelection();
  const node = selection?.anchorNode;
  // A selection mostly begins in a text node, which has no closest(), so its parent element is
  // asked.
  const anchor = node instanceof Element ? node : node?.parentElement;
  return chatCopyMenuItemsForMessage({
    selectedText: selection?.toString() ?? "",
    selectionInMessageList: !!anchor?.closest("[data-chat-message-list]"),
    message: messageId ? messages.find(({ id }) => id === messageId) : undefined,
  });
}
