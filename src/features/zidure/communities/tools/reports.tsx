/*
 * Lists the reported posts of a community and lets the staff put one back, take it down or block
 * its author. Reports owns the fetched list and the one useActs that its rows share. A row asks
 * its question first, then hands the work to act, which tells the outcome and fetches the list
 * again. A name made of the deed and the post ties running work to its button, so both sides must
 * spell it alike.
 */
import { withoutBidi } from "#records/without-bidi.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4Count } from "../../elements/forms/choosers.tsx";
import { V4Hairline } from "../../elements/forms/rules.tsx";
import { V4CapsuleButton } from "../../elements/forms/v4-buttons.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { Waiting } from "../../elements/pages/waiting.tsx";
import { reportReasons } from "../../post-cards/sheets/report-reasons.ts";
import { ToolPage } from "../elements/tool-page.tsx";
import { type ReportedPost, reportedPosts } from "../staff/reported-posts.ts";
import { pickBlockPeriod } from "./number-sheet.tsx";
import styles from "./tools.module.css";
import { useActs } from "./use-acts.ts";
import { useFetched } from "./use-fetched.ts";

/** The posts that members have reported, with what they say about them. */
export function Reports({ community }: { community: string }) {
  const here = usePlace();
  const { staff } = here.app.zidure.communities;
  const acts = useActs();
  const {
    busy,
    reload,
    value: posts,
  } = useFetched(async () => {
    const reports = await staff.staffList(community, "reports");
    // When the service gives no list, undefined passes through, and useFetched keeps the posts
    // fetched before.
    return reports && reportedPosts(reports);
  });

  /** One at a time, since each of them changes the list. */
  const act: Act = (name, work, success) => {
    // useActs bars only a second run of the same name. This looks for work of any name: while the
    // block for one post shows as under way, a restore of another does nothing.
    if (acts.busy.size > 0) return;
    void acts.run(name, async () => {
      tellOutcome(here, await work(), success);
      // Awaited inside the run, so the buttons stay held back until the reload ends.
      if (!here.gone) await reload();
    });
  };

  return (
    <ToolPage title="Reports" refresh={{ busy, onRefresh: reload }}>
      {!posts ? (
        <Waiting busy={busy} />
      ) : posts.length === 0 ? (
        <V4Empty
          icon="flag"
          title="No reports"
          text="What members report here shows up for you to look at."
        />
      ) : (
        <RowsInSight name="Reports" items={posts} keyOf={({ post }) => post}>
          {(reported, tabIndex) => (
            <>
              <Reported
                community={community}
                reported={reported}
                act={act}
                tabIndex={tabIndex}
                underWay={acts.busy}
              />
              <V4Hairline />
            </>
          )}
        </RowsInSight>
      )}
    </ToolPage>
  );
}

/** `work` gives what went wrong, if anything did. */
type Act = (name: string, work: () => Promise<string | undefined>, success: string) => void;

interface ReportedProps {
  community: string;
  reported: ReportedPost;
  act: Act;
  /**
   * Comes from the page and not from a useActs in the row, since a row must also know of work on
   * other posts.
   */
  underWay: ReadonlySet<string>;
  tabIndex: number;
}

function Reported({ community, reported, act, underWay, tabIndex }: ReportedProps) {
  const here = usePlace();
  const lang = useLang();
  const { author, held, post, reports } = reported;
  const { marks, memberships, staff } = here.app.zidure.communities;
  // Gives the author and not just true, so the button can pass the string on to block. It is false
  // for an unknown author, for one's own post, and when the community isn't among one's own.
  const blockable = useApp(
    () =>
      author !== undefined && memberships.mine.has(community) && !marks.isMine(community, author) && author,
  );
  // A set, so two reports for one reason show its words once while the count beside them says 2. A
  // reason missing from reportReasons stands for itself.
  const reasons = new Set(reports.map(({ reason }) => lang.tx(reportReasons.get(reason) ?? reason)));
  // A reporter mustn't turn round what the author wrote.
  const said = reports.map(({ note, revealed }) => [withoutBidi(note), revealed].filter(Boolean).join(" — "));

  async function takeDown(): Promise<void> {
    const confirmed = await velmuraConfirm(here, {
      icon: "deleteOutline",
      title: "Take this post down?",
      body: "It is removed for everyone here and cannot be put back.",
      confirmLabel: "Take down",
      danger: true,
    });
    // The name has to match the one that button builds from "remove", or Take down would not show
    // as busy.
    if (confirmed) act(`remove ${post}`, () => staff.removeReported(community, post), "Taken down");
  }
  async function block(member: string): Promise<void> {
    const days = await pickBlockPeriod(here, member);
    // 0 days is a block without end, so only undefined counts as no choice.
    if (days !== undefined && !here.gone)
      act(`block ${post}`, () => staff.blockMember(community, member, days), "Blocked from posting");
  }
  const button = (name: string, run: () => void) => {
    const busy = underWay.has(`${name} ${post}`);
    const testId = `v4-report-${name}-${post}`;
    // The button whose work is running keeps its handler and is marked busy; the others get no
    // handler. While "remove p1" runs, Take down of p1 is busy, and Block the author of p1 and
    // Take down of p2 have nothing to run.
    return { busy, onPressed: busy || underWay.size === 0 ? run : undefined, tabIndex, testId };
  };

  // Put back appears only for a held post. A report with neither a note nor revealed words adds no
  // line of text, yet it still counts in the header.
  return (
    <article className={styles.report} tabIndex={tabIndex} data-testid={`v4-reported-${post}`}>
      <header className={styles.reasons}>
        <Icon name="flag" size={20} />
        <Text verbatim as="h2">
          {[...reasons].join(" · ")}
        </Text>
        <V4Count count={reports.length} />
      </header>
      {held && (
        <Text as="p" className={styles.held}>
          Out of view: it reached the number of reports that hides a post. Put it back, or take it down.
        </Text>
      )}
      {said.filter(Boolean).map((words, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two may say the same, and they never change places
        <Text key={at} verbatim as="p" className={styles.said} dir="auto" selectable>
          {words}
        </Text>
      ))}
      <div className={styles.buttons}>
        {held && (
          <V4CapsuleButton
            label="Put back"
            icon="undo"
            filled
            {...button("restore", () =>
              act(`restore ${post}`, () => staff.restoreReported(community, post), "Put back"),
            )}
          />
        )}
        <V4CapsuleButton
          label="Take down"
          icon="deleteOutline"
          {...button("remove", () => void takeDown())}
        />
        {blockable && (
          <V4CapsuleButton
            label="Block the author"
            icon="timer"
            {...button("block", () => void block(blockable))}
          />
        )}
      </div>
    </article>
  );
}
