/**
 * Finds how loud the louder channel is, frame by frame, without the lows, and holds every peak for one to two spans.
 * `numbers` are the share of the way that the lows go with every frame, the lows of both channels, the span, how much is
 * left of this one, its peak and that of the one before, and, written back, the highest of all levels.
 */
export function listen(left: usize, right: usize, levels: usize, frames: i32, numbers: usize): void {
  const taken = load<f64>(numbers);
  const kept = 1 - taken;
  let lowLeft = load<f64>(numbers, 8);
  let lowRight = load<f64>(numbers, 16);
  const span = <i32>load<f64>(numbers, 24);
  let framesLeft = <i32>load<f64>(numbers, 32);
  let recent = load<f64>(numbers, 40);
  let before = load<f64>(numbers, 48);
  let loudest: f64 = 0;
  for (let frame = 0; frame < frames; frame++) {
    const leftSound = <f64>load<f32>(left + 4 * frame);
    const rightSound = <f64>load<f32>(right + 4 * frame);
    const leftLevel = abs(leftSound - lowLeft);
    const rightLevel = abs(rightSound - lowRight);
    lowLeft = kept * lowLeft + taken * leftSound;
    lowRight = kept * lowRight + taken * rightSound;
    let level = leftLevel > rightLevel ? leftLevel : rightLevel;
    if (level > recent) recent = level;
    level = before > recent ? before : recent;
    if (--framesLeft == 0) {
      before = recent;
      recent = 0;
      framesLeft = span;
    }
    store<f64>(levels + 8 * frame, level);
    if (level > loudest) loudest = level;
  }
  store<f64>(numbers, lowLeft, 8);
  store<f64>(numbers, lowRight, 16);
  store<f64>(numbers, <f64>framesLeft, 32);
  store<f64>(numbers, recent, 40);
  store<f64>(numbers, before, 48);
  store<f64>(numbers, loudest, 56);
}
