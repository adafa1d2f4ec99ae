/*
 * Shows the stickers of one pack at a time in a grid, with a row of packs to choose from once any
 * is installed. Tapping a sticker closes the sheet with its path, and the add button closes it
 * with "::add-pack::"; sending and installing are left to whoever opened it. A sticker finds out
 * from its path alone whether it is a built-in one, shown from its address, or one to be read from
 * disk.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { admitPicture } from "#records/media/picture.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { mascotAsset, mascotMoods, stickerAddress } from "#ui/brand/mascot.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { VelmuraCapsule } from "#ui/elements/choosers/capsule.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { GridInSight } from "#ui/lists/grid-in-sight.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { Text } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import type { StickerPack } from "../packs/packs.ts";
import type { StickerAnswer } from "./sticker-picker.ts";
import styles from "./sticker-sheet.module.css";

/**
 * It has the same shape as an installed pack, so the sheet treats both alike. Its paths come from
 * `mascotAsset`, which `Sticker` relies on to recognise them.
 */
const builtIn: StickerPack = { name: "Velmura", files: mascotMoods.map(mascotAsset) };

interface StickerSheetProps {
  /** The packs that were installed. */
  packs: readonly StickerPack[];
}

/** Still stickers: those that come with Velmura, and those of the installed packs. */
export function StickerSheet({ packs, close }: StickerSheetProps & PageProps<StickerAnswer>) {
  // The built-in pack comes first, so index 0 exists even when nothing is installed.
  const all = [builtIn, ...packs];
  // Packs are told apart by index, as names may repeat. It is also the key of the grid, so
  // choosing another pack mounts a new grid instead of reusing the old one's state.
  const [selected, select] = useState(0);
  // Falls back to the built-in pack if the list has become shorter than the index.
  const shown = all[selected] ?? builtIn;
  return (
    <div className={styles.sheet}>
      <SheetGrabber />
      <div className={styles.header}>
        <Text as="h2" maxLines={1} slots={[shown.name]} data-testid="classic-stickers-heading">
          {"{0} · Classic Stickers"}
        </Text>
        <IconButton icon="add" label="Add a sticker pack" onClick={() => close("::add-pack::")} />
      </div>
      {packs.length > 0 && (
        <div className={styles.packs}>
          {all.map(({ name }, index) => (
            <VelmuraCapsule
              // biome-ignore lint/suspicious/noArrayIndexKey: two packs may have the same name
              key={index}
              label={verbatim(name)}
              selected={index === selected}
              onTap={() => select(index)}
            />
          ))}
        </div>
      )}
      <div className={styles.stickers} data-scrolls>
        <GridInSight
          key={selected}
          name="Stickers"
          items={shown.files}
          keyOf={(file) => file}
          leastWidth={72}
          gap={10}
        >
          {(file, tabIndex) => (
            <Sticker
              file={file}
              number={shown.files.indexOf(file) + 1}
              tabIndex={tabIndex}
              onTap={() => close(file)}
            />
          )}
        </GridInSight>
      </div>
    </div>
  );
}

interface StickerProps {
  file: string;
  /** Its place among those of its pack. */
  number: number;
  /**
   * Handed down by the grid, which decides which sticker the Tab key reaches.
   */
  tabIndex: number;
  onTap: () => void;
}

function Sticker({ file, number, tabIndex, onTap }: StickerProps) {
  const lang = useLang();
  // Only a built-in path matches a mood. Without a match the file is read from disk and named by
  // its number, as "Sticker 3" for the third of its pack.
  const mood = mascotMoods.find((one) => mascotAsset(one) === file);
  const name = mood ? lang.tx(mood.replaceAll("_", " ")) : lang.tx("Sticker {0}", number);
  return (
    <button
      type="button"
      className={styles.sticker}
      aria-label={name}
      tabIndex={tabIndex}
      data-testid={`sticker-${file.split("/").at(-1)}`}
      onClick={onTap}
    >
      {mood ? <img src={stickerAddress(file)} alt="" draggable={false} /> : <FromDisk file={file} />}
    </button>
  );
}

function FromDisk({ file }: { file: string }) {
  const { files } = useAppState().program.platform;
  // Read again when the file or the store changes. The bytes have to pass `admitPicture` before
  // they are shown.
  const { busy, value: picture } = useRead(
    async () => admitPicture(await files.read(file), "message"),
    [files, file],
  );
  const broken = <Icon name="brokenImage" />;
  if (picture) return <BytesPicture bytes={picture} fit="contain" broken={broken} />;
  // Nothing is shown while reading, so the broken icon doesn't flash up before each picture. It
  // appears once reading has ended without one.
  return busy ? null : broken;
}
