let tail: Promise<unknown> = Promise.resolve();

/**
 * Whatever changes the engine's tracks takes its turn here: it starts when all before it has ended, well or not. What
 * runs here must not wait for other work of this kind, such as a request for playback audio.
 */
export function serializePlaybackWork<Result>(operation: () => Promise<Result>): Promise<Result> {
  const result = tail.then(operation);
  tail = result.catch(() => {});
  return result;
}
