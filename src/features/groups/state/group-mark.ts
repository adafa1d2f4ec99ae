import * as v from "valibot";
import type { Group } from "#records/group.ts";
import { isGroupId } from "#records/wire-names.ts";

/** What each body that is written to a group has under "grp": which group, and its epoch as the sender has it. */
export interface GroupMark {
  readonly id: string;
  readonly e: number;
}

const markForm = v.object({
  id: v.custom<string>(isGroupId),
  e: v.nullish(v.pipe(v.number(), v.safeInteger(), v.minValue(0)), 0),
});

export function groupMark({ id, epoch }: Group): GroupMark {
  return { id, e: epoch };
}

export function readGroupMark(value: unknown): GroupMark | undefined {
  const { success, output } = v.safeParse(markForm, value);
  return success ? output : undefined;
}
