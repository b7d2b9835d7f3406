/** What is said on a control that a hand can't move at the moment. */
export const FOLLOWS_LANE =
  "Follows its automation while the song plays. To record a move, press “Write” beside its lane. To switch the automation off with a move, choose “Read” there.";
