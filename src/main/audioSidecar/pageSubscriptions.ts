/*
 * Keeps the subscribed pages by their ids and passes each event on to those that still live.
 */
import { audioSidecarEvents, type SidecarEventLine, sendPlainEvent } from "@corvane/agent";
import type { DesktopPage } from "@corvane/desktop";

type SubscribedPage = Pick<DesktopPage, "id" | "isDestroyed" | "send">;

/** The pages that want to hear what the audio host tells. */
export class PageSubscriptions {
  readonly #pages = new Map<number, SubscribedPage>();

  add(page: SubscribedPage): void {
    this.#pages.set(page.id, page);
  }

  remove({ id }: SubscribedPage): void {
    this.#pages.delete(id);
  }

  broadcast(event: SidecarEventLine): void {
    for (const page of this.#pages.values()) {
      // A destroyed page is dropped at the next event. A Map may lose its current entry while it
      // is iterated.
      if (page.isDestroyed()) this.remove(page);
      else sendPlainEvent(page, audioSidecarEvents.event, event);
    }
  }
}
