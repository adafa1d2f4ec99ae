/*
 * Shows every circle with a preview of its members and leads to what can be done with each.
 * Tapping a row opens a choice sheet, which goes on to the members screen, the name editor or a
 * confirmed deletion. The list is read through useCircles, while the steps after a tap work on the
 * app directly through the place they are given. Making a circle here leads straight to its
 * members, unlike in the picker, where the new circle takes in the chat at hand.
 */
import type { CircleDef } from "#records/circle.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { attempt } from "#ui/attempt.ts";
import { GradientButton } from "#ui/elements/buttons/buttons.tsx";
import { type Lang, verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showChoices } from "#ui/over/sheets/choice-sheet.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { Text } from "#ui/text/text.tsx";
import { CircleMembersScreen } from "./circle-members-screen.tsx";
import { showCircleNameEditor } from "./circle-name-editor.tsx";
import styles from "./circle-screens.module.css";
import { circleCountLabel, memberPreview } from "./circle-words.ts";
import { useCircles } from "./use-circles.ts";

/** All circles, to fill, rename or delete. */
export function CirclesScreen() {
  const here = usePlace();
  const lang = useLang();
  const circles = useCircles();

  async function makeNew(): Promise<void> {
    const made = await showCircleNameEditor(here);
    // Opens nothing if the editor ended without a circle, or if this screen went away while the
    // editor was open.
    if (made && !here.gone) showMembers(here, made);
  }

  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title="Circles" />}>
      <div className={styles.list}>
        <Text as="p" className={styles.lead}>
          Circles group your :Handles and groups on this device only — nobody else ever sees them. Pick one
          from the Chat tab’s view menu to see just those chats.
        </Text>
        {circles.length === 0 ? (
          <Text as="p" className={styles.empty}>
            No circles yet.
          </Text>
        ) : (
          <ListPanel>
            {circles.map(({ members, ...circle }) => (
              <PanelRow
                key={circle.id}
                icon="workspaces"
                title={verbatim(circle.name)}
                subtitle={memberPreview(members)}
                trailing={<span className={styles.count}>{members.length}</span>}
                onTap={() => attempt(here, () => showActions(here, circle, lang))}
              />
            ))}
          </ListPanel>
        )}
        <GradientButton label="New circle" icon="add" onTap={() => attempt(here, makeNew)} />
      </div>
    </PageScaffold>
  );
}

/**
 * Only the id is handed over, so the members screen doesn't depend on a copy of the circle that
 * may have an outdated name.
 */
function showMembers({ app, layer }: Place, { id }: CircleDef): void {
  app.pages.open(CircleMembersScreen, { id }, { layer });
}

/**
 * The language comes in as a parameter because useLang is a hook and can't be called from here,
 * after rendering.
 */
async function showActions(here: Place, circle: CircleDef, lang: Lang): Promise<void> {
  // Counted when the row is tapped, from the app's current data and not from what the row last
  // showed.
  const count = circleCountLabel(here.app.circles.circleMembers(circle.id).length);
  const chosen = await showChoices(here, {
    title: circle.name,
    verbatim: true,
    choices: [
      { value: "members", icon: "groupAdd", label: "Add or remove :Handles", subtitle: count },
      { value: "rename", icon: "edit", label: "Rename" },
      {
        value: "delete",
        icon: "deleteOutline",
        label: "Delete circle",
        subtitle: "Asks first. The chats in it are not touched.",
        danger: true,
      },
    ],
  });
  // At most one of these applies. If the sheet is dismissed, no value matches and nothing happens.
  if (chosen === "members") showMembers(here, circle);
  if (chosen === "rename") await showCircleNameEditor(here, circle);
  if (chosen === "delete") await confirmDeleteCircle(here, circle, lang);
}

async function confirmDeleteCircle(here: Place, { id, name }: CircleDef, lang: Lang): Promise<void> {
  const { circles } = here.app;
  const count = circles.circleMembers(id).length;
  // An empty circle needs its own sentence, since circleCountLabel gives "Empty" for 0, which
  // would not fit into "The {0} in it stay". For 2 members the label becomes "2 :Handles", and
  // lang.say turns it into text before it fills the placeholder.
  const sure = await velmuraConfirm(here, {
    icon: "groupRemove",
    title: ["Delete {0}?", name],
    body:
      count === 0
        ? "The circle goes. Nothing else changes."
        : [
            "The circle goes. The {0} in it stay exactly as they are — chats, messages and settings — only the grouping is removed.",
            lang.say(circleCountLabel(count)),
          ],
    confirmLabel: "Delete",
    danger: true,
  });
  // deleteCircle also removes the entries of the chats that were in the circle, so nothing has to
  // be taken out of it first.
  if (sure) await circles.deleteCircle(id);
}
