/*
 * Offers the ways to begin: the camera, a chosen file, bare words, or a file dropped or pasted
 * onto the page. Each of them ends in openCanvas, which puts the canvas on top and waits for its
 * answer. Once something was posted, this page closes with true as well; otherwise it stays for
 * another try. The camera tile shows a live preview while the viewfinder has a camera.
 */
import { type ReactNode, useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { CameraPreview } from "#features/media/camera/camera-preview.tsx";
import { withCamera } from "#features/media/camera/open-camera.ts";
import { useViewfinder } from "#features/media/camera/use-viewfinder.ts";
import type { Viewfinder } from "#features/media/camera/viewfinder.ts";
import { DropZoneArea } from "#features/media/composing/drop-zone-area.tsx";
import { isVideoFile } from "#features/media/composing/file-types.ts";
import type { Transferred } from "#features/media/composing/transferred.ts";
import { useSelected } from "#ui/app-scope.tsx";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { lazyView } from "#ui/lazy-view.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { echoesRoute } from "../../front/routes.tsx";
import type { FlashCanvasProps } from "./flash-canvas.tsx";
import styles from "./flash-create.module.css";
import { chooseFlashMedia, type FlashMedia, mediaOfFile } from "./flash-media.ts";

/**
 * Loaded when it is first needed; the import of its props above is only a type and doesn't pull
 * the canvas in.
 */
const V4FlashCanvas = lazyView(() => import("./flash-canvas.tsx"), "V4FlashCanvas");

/**
 * Stands outside the component so that each render hands over the same object.
 */
const ofPreview = { preset: "high" } as const;

/** Where a new Vazad begins. It closes with whether one was posted. */
export function V4FlashCreate({ close }: PageProps<boolean>) {
  const here = usePlace();
  // The camera closes by itself while another page covers this one.
  const finder = useViewfinder(ofPreview);

  // Without media the canvas is for words alone. This page may have gone while the canvas was
  // open, so it is closed only if it is still there. A canvas that went without an answer counts
  // as not posted.
  async function openCanvas(media?: FlashMedia): Promise<boolean> {
    const posted = await echoesRoute<FlashCanvasProps, boolean>(here, V4FlashCanvas, { media });
    if (posted && !here.gone) close(true);
    return posted === true;
  }

  // The camera is given the canvas's outcome, so it can tell a posted shot from one that was left.
  const film = useAction(() =>
    withCamera(here, ({ file, isVideo }) => openCanvas(mediaOfFile(here.app, file, isVideo)), {
      isPublic: true,
    }),
  );
  // Choosing can take long, and nothing is opened when the user left or the page has gone
  // meanwhile.
  const choose = useAction(async () => {
    const media = await chooseFlashMedia(here);
    if (media && !here.gone) await openCanvas(media);
  });
  const write = useAction(async () => void (await openCanvas()));
  // Serves dropping and pasting alike and takes the first file only. One folder with two files
  // brings the notice and still opens the first of the files.
  const take = useAction(async ({ files: [file], folders }: Transferred) => {
    if (folders > 0) showVelmuraSnack(here, "Folders cannot be sent — drop the files inside them");
    if (file) await openCanvas(mediaOfFile(here.app, file, isVideoFile(file)));
  });

  return (
    <DropZoneArea enabled label="New Vazad" onDrop={take.run} onPaste={take.run}>
      <main className={styles.page}>
        <div className={styles.top}>
          <IconButton
            icon="close"
            size={24}
            label="Close"
            data-testid="v4-flash-close"
            onClick={() => close(false)}
          />
          <Text as="h1">New Vazad</Text>
        </div>
        <div className={styles.tiles}>
          <Tile name="camera" label="Camera" icon="photoCamera" onTap={film.run}>
            {finder && <Preview finder={finder} />}
          </Tile>
          <Tile name="gallery" label="Gallery" icon="photoLibrary" onTap={choose.run}>
            <Icon name="photoLibrary" size={42} />
          </Tile>
          <Tile name="text" label="Text" icon="textFields" onTap={write.run}>
            <Text verbatim className={styles.letters}>
              Aa
            </Text>
          </Tile>
        </div>
      </main>
    </DropZoneArea>
  );
}

/** What the camera sees. Where it can't be had, an icon says what the tile is. */
function Preview({ finder }: { finder: Viewfinder }) {
  const { camera, error } = useSelected(finder.listen, () => finder.state);
  const [tried, setTried] = useState(false);
  // Stays true after the first camera or error. When the camera closes later, the tile shows its
  // icon and not the spinner of a first start.
  useEffect(() => {
    if (camera || error) setTried(true);
  }, [camera, error]);
  if (camera) return <CameraPreview camera={camera} className={styles.preview} />;
  // The error is asked for as well, since the effect sets tried only after this render and the
  // spinner would show once more.
  return tried || error ? <Icon name="photoCamera" size={42} /> : <ProgressRing size={22} label="Loading…" />;
}

/**
 * What lies in children is part of the button, so a tap on the live preview counts as a tap on the
 * tile.
 */
interface TileProps {
  name: string;
  label: string;
  icon: "photoCamera" | "photoLibrary" | "textFields";
  onTap: () => void;
  children: ReactNode;
}

function Tile({ name, label, icon, onTap, children }: TileProps) {
  return (
    <button type="button" className={styles.tile} data-testid={`v4-flash-${name}`} onClick={onTap}>
      <span className={styles.content}>{children}</span>
      <span className={styles.label}>
        <Icon name={icon} size={18} />
        <Text>{label}</Text>
      </span>
    </button>
  );
}
