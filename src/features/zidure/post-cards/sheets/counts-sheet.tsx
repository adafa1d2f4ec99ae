/*
 * Shows an author the dislikes and reports of a post in a sheet. The caller hands over a promise,
 * so the sheet can open at once and wait by itself: first a ring, then either the two numbers or a
 * note that they could not be read.
 */
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Place } from "#ui/over/place.ts";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import styles from "./sheets.module.css";

/**
 * Undefined stands for numbers that could not be read, which is not the same as zero.
 */
type Counts = { readonly dislikes: number; readonly reports: number } | undefined;

/** What only the author of a post may know of it. */
export async function showMyPostCounts(here: Place, counts: Promise<Counts>): Promise<void> {
  await showVelmuraSheet(here, CountsSheet, { counts }, { title: "Dislikes and reports" });
}

/**
 * The promise is also the key of the read, so the caller has to pass one and the same promise
 * while the sheet is open.
 */
function CountsSheet({ counts }: { counts: Promise<Counts> }) {
  const { busy, value: found } = useRead(() => counts, [counts]);
  if (busy)
    return (
      <div className={styles.wait}>
        <ProgressRing size={28} label="Please wait" />
      </div>
    );
  // Tests the object and not its numbers: zero dislikes and zero reports still reach the rows
  // below.
  if (!found)
    return (
      <Text as="p" className={styles.note}>
        Could not read them just now. Try again in a moment.
      </Text>
    );
  const { dislikes, reports } = found;
  return (
    <div className={styles.counts}>
      <Count icon="thumbDown" count={dislikes} testId="my-post-dislikes">
        Dislikes. Only you see this number.
      </Count>
      <Count icon="flag" count={reports} testId="my-post-reports" raised={reports > 0}>
        {reports > 0
          ? "Reports Velmura's moderators told you of. You are never told who reported, or from where."
          : "No reports Velmura's moderators have told you of."}
      </Count>
    </div>
  );
}

interface CountProps {
  icon: IconName;
  count: number;
  /**
   * Set for reports above zero: with 1 the row is marked through data-raised, with 0 it is not.
   */
  raised?: boolean;
  testId: string;
  children: string;
}

function Count({ icon, count, raised = false, testId, children }: CountProps) {
  return (
    <div className={styles.count} data-raised={raised} data-testid={testId}>
      <Icon name={icon} />
      <Text verbatim className={styles.number}>
        {String(count)}
      </Text>
      <Text>{children}</Text>
    </div>
  );
}
