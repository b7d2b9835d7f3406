/**
 * A list that hands out, and forgets, its leftmost value that is at least so large.
 *
 * In most files that is the first one left, each time. But a file may hold a million note-offs of one key in any order,
 * and looking through them for each note would take hours. So the first time that it isn't, a tree is built, which takes
 * one step per halving.
 */
export class LeftmostAtLeast {
  readonly values: readonly number[];
  private takenInOrder = 0;
  private tree: Float64Array | undefined;

  constructor(values: readonly number[]) {
    this.values = values;
  }

  /** The place of the value in the list, or -1 when none is left that is large enough. */
  take(threshold: number): number {
    const place = this.takenInOrder;
    if (!this.tree && this.values[place]! >= threshold) {
      this.takenInOrder += 1;
      return place;
    }
    this.tree ??= treeOf(this.values, place);
    return takeFromTree(this.tree, threshold);
  }
}

/** Each node, from 1, holds the larger of its two children, 2n and 2n + 1. The second half is the list. */
function treeOf(values: readonly number[], taken: number): Float64Array {
  let leafCount = 1;
  while (leafCount < values.length) leafCount *= 2;
  const tree = new Float64Array(2 * leafCount).fill(Number.NEGATIVE_INFINITY);
  for (let place = taken; place < values.length; place += 1) tree[leafCount + place] = values[place]!;
  for (let node = leafCount - 1; node >= 1; node -= 1) refresh(tree, node);
  return tree;
}

function takeFromTree(tree: Float64Array, threshold: number): number {
  if (!(tree[1]! >= threshold)) return -1;
  const leafCount = tree.length / 2;
  let node = 1;
  while (node < leafCount) {
    node *= 2;
    if (!(tree[node]! >= threshold)) node += 1;
  }
  const place = node - leafCount;
  tree[node] = Number.NEGATIVE_INFINITY;
  while (node > 1) {
    node >>= 1;
    refresh(tree, node);
  }
  return place;
}

function refresh(tree: Float64Array, node: number) {
  tree[node] = Math.max(tree[2 * node]!, tree[2 * node + 1]!);
}
