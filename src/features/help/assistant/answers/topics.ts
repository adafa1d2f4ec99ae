import type { Topic } from "../guide.ts";
import { chatting } from "./chatting.ts";
import { details } from "./details.ts";
import { protection } from "./protection.ts";
import { publicSide } from "./public-side.ts";
import { settings } from "./settings.ts";
import { starting } from "./starting.ts";
import { trust } from "./trust.ts";

/** The order counts: of two topics that fit a question equally well, the earlier answers. */
export const topics: readonly Topic[] = [
  ...chatting,
  ...publicSide,
  ...protection,
  ...settings,
  ...trust,
  ...starting,
  ...details,
];
