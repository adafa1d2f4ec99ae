/*
 * Holds the rules for naming a circle and the short texts that describe its size and members,
 * shared by the screens and the picker.
 */
import type { AppState } from "#core/hall.ts";
import type { CircleDef } from "#records/circle.ts";
import { isReservedName, reservedMessage } from "#records/zidure/reserved-names.ts";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { charactersIn } from "#ui/text/character-count.ts";

export const longestCircleName = 10;

/** What is wrong with this name for a new circle, or for the one that is being renamed. */
export function circleNameRefusal(
  { circles }: AppState,
  name: string,
  renamed?: CircleDef,
): Words | undefined {
  // The first rule that is broken decides the message, so the lookup among existing circles comes
  // last.
  if (!name) return "Give the circle a name.";
  if (charactersIn(name) > longestCircleName) return "Up to 10 characters.";
  if (isReservedName(name)) return reservedMessage("circle name");
  const taken = circles.circleNamed(name);
  // A circle may keep its own name while being renamed, for example from "Work" to "WORK"; without
  // the id check it would collide with itself.
  return taken && taken.id !== renamed?.id
    ? ["You already have a circle called {0}.", taken.name]
    : undefined;
}

export function circleCountLabel(count: number): Words {
  if (count === 0) return "Empty";
  return count === 1 ? "1 :Handle" : ["{0} :Handles", count];
}

export function memberPreview(names: readonly string[]): Words {
  if (names.length === 0) return "Empty — tap to add :Handles";
  const first = names.slice(0, 3).join(", ");
  // Five names give the first three and "+2"; exactly three are shown without a suffix.
  return verbatim(names.length > 3 ? `${first} +${names.length - 3}` : first);
}
