/*
 * Offers what can be done with one past Flash, and holds the question that comes before a
 * deletion. The menu takes a live Flash down itself, but only reports a wish to delete through
 * `close`; its opener then calls `deleteAsked`.
 */
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { useAction } from "#ui/use-action.ts";
import type { StoryItem } from "../story-item.ts";
import { confirmTakeDown } from "../take-down.ts";

/** What can be done with a past Vazad. Deleting is up to whoever opened it: the question comes after the sheet. */
export function StoryMenu({ close, item }: { item: StoryItem } & PageProps<"delete">) {
  const here = usePlace();
  const { list, retracting } = here.app.flashes;
  // Looked up again by id, so that it doesn't rest on the item as it was when the sheet was
  // opened.
  const isLive = useApp(() => list.isLive(list.byId(item.id)));
  // A "no" leaves the menu open. After a "yes" it closes without an answer, so the opener deletes
  // nothing.
  const takeDown = useAction(async () => {
    if (!(await confirmTakeDown(here))) return;
    close();
    await retracting.removeMyStory(item);
  });
  return (
    <div>
      {isLive && (
        <SheetLine
          icon="visibilityOff"
          label="Remove from Flashes"
          subtitle="Comes down for everyone now; stays in your Flashbacks."
          testId="flashback-remove"
          onTap={takeDown.run}
        />
      )}
      <SheetLine
        icon="deleteOutline"
        label="Delete from Flashbacks"
        subtitle="Removed from this device permanently, stats included."
        danger
        testId="flashback-delete"
        onTap={() => close("delete")}
      />
    </div>
  );
}

/**
 * Without a yes nothing changes. `deleteMyStory` also takes down what is still live, so no
 * `removeMyStory` is needed before it.
 */
export async function deleteAsked(here: Place, item: StoryItem): Promise<void> {
  const isConfirmed = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Delete this Vazad?",
    body: "It is removed from your Flashbacks for good — and taken down for everyone if it is still live.",
    confirmLabel: "Delete",
    danger: true,
  });
  if (isConfirmed) await here.app.flashes.retracting.deleteMyStory(item);
}
