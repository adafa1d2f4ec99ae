/*
 * Finds the app's icon for a topic by the icon name that the topic carries.
 */
import type { EchoTopic } from "#records/zidure/topics.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";

/**
 * The compiler checks the values against the app's icons, but the keys are plain strings: a
 * misspelt one goes unnoticed, and its topic gets the icon that `topicIcon` falls back to.
 */
const icons: Readonly<Record<string, IconName>> = {
  memory: "memory",
  savings: "savings",
  work_outline: "workOutline",
  science: "science",
  favorite: "favorite",
  restaurant: "restaurant",
  flight_takeoff: "flightTakeoff",
  sports_soccer: "sportsSoccer",
  sports_esports: "sportsEsports",
  movie: "movie",
  emoji_events: "emojiEvents",
  palette: "palette",
  yard: "yard",
  pets: "pets",
  checkroom: "checkroom",
  directions_car: "directionsCar",
  account_balance: "accountBalance",
  self_improvement: "selfImprovement",
  location_city: "locationCity",
  gavel: "gavel",
  volunteer_activism: "volunteerActivism",
  public: "public",
  calculate: "calculate",
  brightness_7: "brightness7",
};

export function topicIcon({ icon }: EchoTopic): IconName {
  return icons[icon] ?? "tag";
}
