import type { ReviewMode } from "../posts/moderation.ts";

interface ModeWords {
  readonly value: ReviewMode;
  readonly label: string;
  readonly subtitle: string;
}

const newcomers: ModeWords = {
  value: "new_voices",
  label: "Newcomers wait",
  subtitle: "a wave-mark's first three posts wait for review; after that they are live at once",
};

/** Who waits for a moderator before a post is shown. */
export const reviewModes: readonly ModeWords[] = [
  { value: "open", label: "Open", subtitle: "every post is live at once" },
  newcomers,
  {
    value: "all",
    label: "Everyone waits",
    subtitle: "every post by anyone but the Conductor and moderators waits for review",
  },
];

/** The mode of that name. Any other name stands for the one in which newcomers wait. */
export function reviewModeOf(name: string | undefined): ModeWords {
  return reviewModes.find(({ value }) => value === name) ?? newcomers;
}
