import type { ServiceDatabase } from "./openDatabase.ts";

/** Answers once the work is on the disk. Work that throws leaves nothing behind, and everybody else alone. */
export type Commit = <Answer>(work: () => Answer) => Promise<Answer>;

interface Waiting {
  run(): void;
  settle(failure?: unknown): void;
}

/**
 * Most of what a small change costs is the disk's word that it is safe. Changes that come at the same time share it.
 * `onLost` hears when none of them could be written, though some had been worked out already.
 */
export function createGroupCommit(db: ServiceDatabase, onLost: () => void): Commit {
  let group: Waiting[] = [];

  function commitGroup(): void {
    const waiting = group;
    group = [];
    try {
      db.transaction(() => {
        for (const { run } of waiting) {
          run();
          // A full disk can take back the whole transaction: what was worked out on top of it must not be written.
          if (!db.inTransaction) throw new Error("The change couldn't be written.");
        }
      })();
      for (const { settle } of waiting) settle();
    } catch (error) {
      onLost();
      for (const { settle } of waiting) settle(error);
    }
  }

  return <Answer>(work: () => Answer) =>
    new Promise<Answer>((resolve, reject) => {
      let outcome = () => {};
      group.push({
        run() {
          try {
            const answer = db.transaction(work)();
            outcome = () => resolve(answer);
          } catch (error) {
            outcome = () => reject(error);
          }
        },
        settle: (failure) => (failure ? reject(failure) : outcome()),
      });
      if (group.length === 1) setImmediate(commitGroup);
    });
}
