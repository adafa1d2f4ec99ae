/*
 * Shows the drafts that the store holds, each as a row that can be opened or deleted. The page
 * keeps the id of the draft opened last and hands it to the store's query, and a row reports its
 * opening before the composer comes. A tap goes one of two ways: into the composer, or onto the
 * clipboard when the draft has words and is meant for a community where the user is no active
 * member. Deleting takes the draft out of the store at once, and the notice about it can put it
 * back.
 */
import { useState } from "react";
import { undoLasts } from "#features/messaging/messages/messages.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { wordsOf } from "../../composer/drafts.ts";
import { openDraft } from "../../composer/open-composer.ts";
import { Removable } from "../../elements/forms/removable.tsx";
import { V4Band } from "../../elements/forms/rules.tsx";
import { V4HomeMark } from "../../elements/pages/home-mark.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import type { DraftFile, EchoDraft } from "../../state/v4-records.ts";
import styles from "./own.module.css";

/** What stands for a draft without words. */
const kinds: Record<DraftFile["kind"], string> = { image: "Pictures", video: "Clip", voice: "Voice note" };

/** What the user has begun to write and not posted. */
export function Drafts() {
  // The row of the opened draft stays below its composer, and has the focus again afterwards.
  const [opened, setOpened] = useState<string>();
  // The id isn't cleared after the composer closes. It stays until another draft is opened or the
  // page is left, and is undefined before the first tap.
  const drafts = useApp(({ zidure }) => zidure.drafts.allWith(opened));
  return (
    <PageScaffold appBar={<VelmuraAppBar title="Drafts" home={false} actions={<V4HomeMark />} />}>
      {drafts.length === 0 && (
        <V4Empty
          icon="drafts"
          title="No drafts"
          text="Close the composer with words in it and they wait here."
        />
      )}
      <RowsInSight name="Drafts" items={drafts} keyOf={({ id }) => id}>
        {(draft, tabIndex) => (
          <DraftRow draft={draft} tabIndex={tabIndex} onOpen={() => setOpened(draft.id)} />
        )}
      </RowsInSight>
    </PageScaffold>
  );
}

interface DraftRowProps {
  draft: EchoDraft;
  tabIndex: number;
  /**
   * Runs before the composer opens, so the list knows which row to keep by then.
   */
  onOpen: () => void;
}

function DraftRow({ draft, tabIndex, onOpen }: DraftRowProps) {
  const here = usePlace();
  const { communities, drafts } = useAppState().zidure;
  // Only the first attachment is looked at, for the label of a draft without words. With no media,
  // it is undefined.
  const { id, media: [attached] = [], target, text, title } = draft;
  // "c:left" gives the community id "left", while "public" has no prefix and gives undefined.
  const community = target.startsWith("c:") ? target.slice(2) : undefined;
  const membership = community ? communities.memberships.mine.get(community) : undefined;
  const words = wordsOf(draft);
  // The closure holds the whole draft, so Undo puts the same record back under the same id.
  const remove = () => {
    drafts.dropDraft(id);
    const action = { label: "Undo", run: () => drafts.putDraft(draft) };
    showVelmuraSnack(here, "Deleted", { action, duration: undoLasts });
  };
  const { run } = useAction(async () => {
    // True for a community that isn't among the user's memberships as well as for one whose
    // membership isn't active. A public draft is never out.
    const isOut = community && !(membership && Membership.isActive(membership));
    // Without words there is nothing to copy, so such a draft goes to the composer even if the
    // user is out of its community.
    if (!isOut || !words) {
      onOpen();
      const isPosted = await openDraft(here, draft);
      // The home feed is told of public posts only.
      if (isPosted && community === undefined) here.app.zidure.home.posted();
      return;
    }
    // The row shows two lines of it at most.
    await here.app.program.platform.desk.copy(words);
    showVelmuraSnack(here, "Open the composer and paste it there.");
  });
  return (
    <>
      <Removable remove={remove} bothWays testId={`v4-draft-${id}`}>
        <div className={styles.draft}>
          <button type="button" className={styles.row} tabIndex={tabIndex} onClick={() => run()}>
            <Icon name={community === undefined ? "editNote" : "lock"} />
            <span className={styles.texts}>
              {words ? (
                <Text verbatim maxLines={2} className={styles.name} dir="auto">
                  {title.trim() ? title : text}
                </Text>
              ) : (
                attached && <Text className={styles.name}>{kinds[attached.kind]}</Text>
              )}
              {community === undefined ? (
                <Text className={styles.where}>Public</Text>
              ) : (
                <Text verbatim className={styles.where}>{`:::${membership?.info.handle ?? ""}`}</Text>
              )}
            </span>
          </button>
          <IconButton icon="deleteOutline" label="Delete" tabIndex={tabIndex} onClick={remove} />
        </div>
      </Removable>
      <V4Band />
    </>
  );
}
