import type { PageChannel, Unsubscribe } from "./pageChannel.ts";

export const localProjectChannelPrefix = "localproject/";
export const appMenuChannelPrefix = "appmenu/";
export const fileBrowserChannelPrefix = "filebrowser/";
export const chatAttachmentsChannelPrefix = "chatattachments/";

/** Calls of one family: the bridge knows its prefix, and page and main process what belongs to it. */
export function familyInvoke(road: PageChannel, prefix: string, family: string) {
  return async (name: string, ...args: unknown[]): Promise<unknown> => {
    if (!name.startsWith(prefix)) throw new Error(`Not ${family} channel: ${name}`);
    return road.invoke(name, ...args);
  };
}

export function familyEvents(road: PageChannel, prefix: string, family: string) {
  return (name: string, handler: (payload: unknown) => void): Unsubscribe => {
    if (!name.startsWith(prefix)) throw new Error(`Not ${family} event: ${name}`);
    return road.on(name, (payload) => handler(payload));
  };
}
