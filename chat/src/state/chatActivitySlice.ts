/*
 * Keeps a map of chat activity by chat id in a page store and mirrors it through the local project
 * bridge. Changes go to the bridge first, and the record it answers with is what the store takes.
 * Where there is no bridge or no record, the change is laid over what the store already knows.
 * Records carry times in milliseconds, which are converted on the way in.
 */
import type { ChatActivityRecord, ChatLatestRun } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { getLocalProjectBridge } from "@corvane/page/project/core";
import { defineStoreSlice } from "@corvane/page/store";

/** When a chat was last written in and looked at, and how its latest agent run is doing. Times are ISO 8601 texts. */
interface ChatActivity {
  readonly projectId: string;
  readonly chatId: string;
  readonly lastUserMessageId: string | null;
  readonly lastUserMessageAt: string | null;
  readonly lastUserMessageSnippet: string | null;
  readonly lastViewedAt: string | null;
  readonly latestRun: ChatActivityRun | null;
}

interface ChatActivityRun extends Omit<ChatLatestRun, "createdAt" | "terminalAt"> {
  readonly startedAt: string;
  readonly terminalAt: string | null;
}

interface ChatKey {
  readonly projectId: string;
  readonly chatId: string;
}

interface ChatActivityState {
  activityByChatId: ReadonlyMap<string, ChatActivity>;
  load(): Promise<void>;
  /** `at` is in milliseconds since 1970. */
  recordUserMessage(
    message: ChatKey & { readonly messageId: string; readonly snippet: string; readonly at: number },
  ): Promise<void>;
  markViewed(view: ChatKey & { readonly at: number }): Promise<void>;
  /** Leaves everything else that is known of a chat as it is. */
  refreshLatestRuns(): Promise<void>;
  forgetChat(projectId: string, chatId: string): Promise<void>;
}

export const { slice: chatActivitySlice, store: chatActivityStore } = defineStoreSlice<ChatActivityState>(
  "chatActivity",
  (set, get) => {
    // Replaces the map instead of changing it, so that a comparison by reference notices the
    // change.
    const put = (activity: ChatActivity) =>
      set(({ activityByChatId }) => ({
        activityByChatId: new Map(activityByChatId).set(activity.chatId, activity),
      }));
    // Undefined without a bridge, which differs from an empty list: `load` then leaves the map
    // alone, while an empty list clears it.
    const list = async () => (await getLocalProjectBridge()?.listChatActivity())?.map(toChatActivity);
    // The ids come last, so they win over those of the stored entry.
    const known = ({ projectId, chatId }: ChatKey): ChatActivity => ({
      ...(get().activityByChatId.get(chatId) ?? NO_ACTIVITY),
      projectId,
      chatId,
    });

    return {
      activityByChatId: new Map(),

      async load() {
        const activities = await list();
        if (activities) set({ activityByChatId: new Map(activities.map((each) => [each.chatId, each])) });
      },

      async recordUserMessage(message) {
        const { projectId, chatId, messageId, snippet, at } = message;
        const previous = get().activityByChatId.get(chatId);
        // The same message told twice in a row is written once: the second call ends before it
        // reaches the bridge.
        if (previous?.projectId === projectId && previous.lastUserMessageId === messageId) return;
        // If this rejects, the error goes to the caller and the store stays as it was.
        const record = await getLocalProjectBridge()?.recordChatUserMessage(message);
        const own = {
          lastUserMessageId: messageId,
          lastUserMessageAt: isoTime(at),
          lastUserMessageSnippet: snippet || null,
        };
        put(record ? toChatActivity(record) : { ...known({ projectId, chatId }), ...own });
      },

      async markViewed(view) {
        const record = await getLocalProjectBridge()?.markChatViewed(view);
        put(record ? toChatActivity(record) : { ...known(view), lastViewedAt: isoTime(view.at) });
      },

      async refreshLatestRuns() {
        const activities = (await list()) ?? [];
        // The map is read only now, after the wait, so that what was recorded or viewed meanwhile
        // is kept. Chats that the list doesn't name stay too.
        set(({ activityByChatId }) => {
          const next = new Map(activityByChatId);
          for (const activity of activities) {
            const previous = next.get(activity.chatId);
            // A chat the store doesn't know yet is taken whole; of a known one only the run
            // changes.
            next.set(activity.chatId, previous ? { ...previous, latestRun: activity.latestRun } : activity);
          }
          return { activityByChatId: next };
        });
      },

      async forgetChat(projectId, chatId) {
        try {
          await getLocalProjectBridge()?.deleteChatActivity(projectId, chatId);
        } catch (error) {
          pageLogger.warn("[chatActivity] failed to delete activity", error);
        }
        // Runs even when the bridge has failed, so the chat leaves the store either way.
        set(({ activityByChatId }) => ({
          activityByChatId: new Map([...activityByChatId].filter(([id]) => id !== chatId)),
        }));
      },
    };
  },
);

const NO_ACTIVITY = {
  lastUserMessageId: null,
  lastUserMessageAt: null,
  lastUserMessageSnippet: null,
  lastViewedAt: null,
  latestRun: null,
};

function toChatActivity({ latestRun, lastUserMessageAt, lastViewedAt, ...record }: ChatActivityRecord): ChatActivity {
  return {
    ...record,
    lastUserMessageAt: isoTimeOrNull(lastUserMessageAt),
    lastViewedAt: isoTimeOrNull(lastViewedAt),
    latestRun: latestRun && toRun(latestRun),
  };
}

const toRun = ({ createdAt, terminalAt, ...run }: ChatLatestRun): ChatActivityRun => ({
  ...run,
  startedAt: isoTime(createdAt),
  terminalAt: isoTimeOrNull(terminalAt),
});

/**
 * Zero gives "1970-01-01T00:00:00.000Z". A number outside the range of Date makes toISOString
 * throw a RangeError.
 */
const isoTime = (at: number): string => new Date(at).toISOString();
/**
 * Compares with null instead of testing for truth, because 0 is a valid time.
 */
const isoTimeOrNull = (at: number | null): string | null => (at === null ? null : isoTime(at));
