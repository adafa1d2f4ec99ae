/*
 * Shows the storage sheet and carries out what is chosen there. StorageSheet reads its figures
 * once it is on screen and shows a ring until they are there. Check and Clear run while the sheet
 * stays open. Compact instead closes it with the answer "compact", and showStorageSheet then does
 * the work behind a busy dialog and tells the outcome from the page underneath.
 */
import { useEffect, useState } from "react";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import type { WalHealth } from "#storage/message-store.ts";
import { attempt } from "#ui/attempt.ts";
import { VelmuraRowAction } from "#ui/elements/buttons/buttons.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import type { Words } from "#ui/language/lang.ts";
import { showBusy } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { SettingsLabel } from "#ui/settings/settings-rows.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./storage-sheet.module.css";
import { healthLine, isWorthCompacting, sizeText } from "./storage-texts.ts";

/** What is kept on this computer and how much room it takes, with the ways to make some. */
export async function showStorageSheet(here: Place): Promise<void> {
  const title = "Storage on this device";
  // Any other way of closing the sheet gives a different answer and ends here, with nothing
  // changed.
  if ((await showVelmuraSheet<object, "compact">(here, StorageSheet, {}, { title })) !== "compact") return;
  // The history can do nothing else for these seconds, so the user waits too.
  const outcome = await showBusy(here, here.app.storeUpkeep.compactDatabase());
  if (here.gone) return;
  // Compared with true itself, because a number is truthy as well and stands for a failure: the
  // bytes that the disk lacks room for.
  if (outcome === true) return showVelmuraSnack(here, "Database compacted", { kind: "success" });
  // An outcome of 1,500,000,000 reads "This needs 1.50 GB of free room". With false there is no
  // figure to give, so the general sentence is used.
  const why: Words = outcome
    ? ["This needs {0} of free room", sizeText(outcome)]
    : "Could not compact right now";
  showVelmuraSnack(here, why, { kind: "error" });
}

/**
 * Both are set together, so the sheet never shows sizes from one reading beside the health of
 * another. The health is undefined while the history is closed, and its section is left out then.
 */
interface Figures {
  sizes: Map<string, number>;
  health: WalHealth | undefined;
}

/** The health first: it may fold the write-ahead log, which changes the sizes. */
async function readFigures({ storageUse, storeUpkeep }: AppState): Promise<Figures> {
  const health = await storeUpkeep.storageHealth();
  return { health, sizes: await storageUse.storageBreakdown() };
}

/**
 * Stays without figures until the first reading is done, and that is what chooses between the ring
 * and the content.
 */
function StorageSheet({ close }: PageProps<"compact">) {
  const here = usePlace();
  const [figures, setFigures] = useState<Figures>();
  useEffect(() => {
    // When attempt gives nothing truthy the reading has failed, and the sheet closes rather than
    // leave the ring turning for good.
    attempt(here, async () => setFigures(await readFigures(here.app))).then((read) => read || close());
  }, [here, close]);
  return (
    <div className={styles.sheet}>
      <Text as="p">
        Everything below but Temporary is sealed at rest — these are the encrypted bytes as the disk holds
        them. Temporary holds short-lived open copies made for sharing and playback.
      </Text>
      {figures ? (
        <>
          <Sizes sizes={figures.sizes} />
          {figures.health && <Health health={figures.health} />}
          <Actions compact={() => close("compact")} />
        </>
      ) : (
        <div className={styles.waiting}>
          <ProgressRing size={22} label="Loading…" />
        </div>
      )}
    </div>
  );
}

/**
 * Keeps the order in which the map was filled: the database first, then the folders. The labels
 * serve as keys, and a map can't hold one twice.
 */
function Sizes({ sizes }: Pick<Figures, "sizes">) {
  return (
    <>
      <SettingsLabel text="WHAT IS STORED" />
      <dl className={styles.sizes}>
        {[...sizes].map(([label, bytes]) => (
          <div key={label}>
            <Text as="dt">{label}</Text>
            <Text as="dd">{sizeText(bytes)}</Text>
          </div>
        ))}
      </dl>
    </>
  );
}

/**
 * The advice hangs on isWorthCompacting, which also asks for a least amount of free space, so a
 * small file gets none even when more than a fifth of it is free.
 */
function Health({ health }: { health: WalHealth }) {
  return (
    <>
      <SettingsLabel text="HEALTH" />
      <Text as="p">{healthLine(health)}</Text>
      {isWorthCompacting(health) && (
        <Text as="p" className={styles.advice}>
          Compact is worth it — more than a fifth of the file is free space.
        </Text>
      )}
    </>
  );
}

/**
 * Compact comes from outside because it has to close the sheet, whereas the other two actions need
 * only the place they are shown in.
 */
function Actions({ compact }: { compact: () => void }) {
  const here = usePlace();
  const check = useAction(async () => {
    const result = await here.app.storeUpkeep.checkDatabase();
    // Whatever else the check answers is shown word for word, as it tells what is wrong with the
    // file.
    if (result === "ok") showVelmuraSnack(here, "Database check: OK", { kind: "success" });
    else showVelmuraSnack(here, ["Database check: {0}", result], { kind: "error" });
  });
  const clear = useAction(async () => {
    const freed = await here.app.storageUse.clearTemporary();
    // Freeing 1,500,000 bytes reads "Cleared 1.5 MB of temporary files". Freeing 0 is no error, so
    // it gets a success notice too.
    const outcome =
      freed > 0 ? `Cleared ${sizeText(freed)} of temporary files` : "Nothing older than an hour to clear";
    showVelmuraSnack(here, outcome, { kind: "success" });
  });
  return (
    <>
      <SettingsLabel text="ACTIONS" />
      <div className={styles.actions}>
        <PanelRow
          icon="factCheck"
          title="Check integrity"
          subtitle="Reads every page of the sealed database and reports whether it is intact. Changes nothing."
          control={<VelmuraRowAction label="Check" busy={check.busy} onTap={check.run} />}
        />
        <PanelRow
          icon="cleaningServices"
          title="Clear temporary files"
          subtitle="Deletes the scratch files left by sharing, recording and updates that are older than an hour. Your chats and media are untouched."
          control={<VelmuraRowAction label="Clear" busy={clear.busy} onTap={clear.run} />}
        />
        <PanelRow
          icon="compress"
          title="Compact the database"
          subtitle="Rebuilds the database so space from deleted and expired messages returns to the device. Nothing about your chats changes."
          control={<VelmuraRowAction label="Compact" onTap={compact} />}
        />
      </div>
    </>
  );
}
