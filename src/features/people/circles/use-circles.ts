import type { CircleDef } from "#records/circle.ts";
import { useAppData } from "#ui/app-scope.tsx";

/** All circles in the order of their names, each with the names of its chats. */
export function useCircles(): (CircleDef & { members: string[] })[] {
  return useAppData(({ circles, contacts }) =>
    circles.circlesSorted.map((circle) => ({
      ...circle,
      members: circles.circleMembers(circle.id).map(({ contact }) => contacts.contactDisplay(contact)),
    })),
  );
}
