/*
 * Keeps an abort controller for each running request under its id, so that another request can
 * give it up; the entry goes when the task ends, however it ends.
 */
import { HostError } from "../hostError.ts";
import { type Members, textMember } from "../members.ts";

/** The requests that are being served and may be given up. */
export class Cancellable {
  readonly #running = new Map<string, AbortController>();

  async run<Result>(id: string, task: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const controller = new AbortController();
    this.#running.set(id, controller);
    try {
      return await task(controller.signal);
    } catch (error) {
      // Once aborted, whatever the task throws counts as canceled. A task that finishes all the
      // same still returns its result.
      throw controller.signal.aborted ? new HostError("canceled", "The request was canceled.") : error;
    } finally {
      this.#running.delete(id);
    }
  }

  readonly cancel = (members: Members): { canceled: boolean; requestId: string } => {
    const requestId = textMember(members, "requestId");
    const controller = this.#running.get(requestId);
    controller?.abort();
    return { canceled: controller !== undefined, requestId };
  };
}
