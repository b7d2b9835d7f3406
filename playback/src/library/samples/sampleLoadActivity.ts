import { createEventChannel } from "@corvane/page/store";

const activity = createEventChannel<boolean>("sampleLoadActivity");
let loads = 0;

/** Whether anything loads samples; who starts to play says so to the user. */
export const isSampleLoadActive = (): boolean => loads > 0;

/** Hears of the first load that begins and of the last that ends. */
export const onSampleLoadActivity = (listener: (isActive: boolean) => void): (() => void) => activity.on(listener);

export async function withSampleLoadActivity<Result>(operation: () => Promise<Result>): Promise<Result> {
  loads += 1;
  if (loads === 1) activity.emit(true);
  try {
    return await operation();
  } finally {
    loads -= 1;
    if (loads === 0) activity.emit(false);
  }
}
