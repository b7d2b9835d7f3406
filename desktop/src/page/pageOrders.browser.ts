import type { DocumentChannel } from "../channel/openChannel.browser.ts";

/** What the application does to a page without asking it. */
export function obeyOrders(channel: DocumentChannel) {
  channel.on("desktop:edit", async (action) => {
    // Outside our own browser a script may do all of this but paste. The page's own "readText" asks the application first.
    if (action === "paste") {
      document.execCommand("insertText", false, await Clipboard.prototype.readText.call(navigator.clipboard));
    } else document.execCommand(action as string);
  });

  let isMuted = false;
  const contexts = new Set<AudioContext>();
  const silence = (context: AudioContext) =>
    (context as AudioContext & { setSinkId(sink: unknown): Promise<void> }).setSinkId(isMuted ? { type: "none" } : "");
  channel.on("desktop:mute", (muted) => {
    isMuted = muted === true;
    for (const context of contexts) void silence(context);
    for (const element of document.querySelectorAll<HTMLMediaElement>("audio, video")) element.muted = isMuted;
  });
  addEventListener(
    "play",
    ({ target }) => {
      if (isMuted && target instanceof HTMLMediaElement) target.muted = true;
    },
    { capture: true },
  );
  window.AudioContext = class extends AudioContext {
    constructor(options?: AudioContextOptions) {
      super(options);
      contexts.add(this);
      if (isMuted) void silence(this);
    }
  };
}
