import { MutationQueue } from "../session/mutationQueue.ts";

/**
 * A project's queue, as one of its chats uses it. Its own `drain` waits only for what this chat has begun: a step of
 * another chat may wait for the user's word, and what still stands in the queue finds the chat gone.
 */
export class ChatMutationQueue extends MutationQueue {
  readonly #projectQueue: MutationQueue;

  constructor(projectQueue: MutationQueue) {
    super();
    this.#projectQueue = projectQueue;
  }

  override run<Result>(key: string, work: () => Result | Promise<Result>): Promise<Result> {
    return this.#projectQueue.run(key, () => super.run(key, work));
  }
}
