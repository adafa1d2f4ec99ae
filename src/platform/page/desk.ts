import type { Browser, HostClipboard } from "../bridge/surface.ts";
import { chosenFile } from "../chosen-file.ts";
import { type Desk, type HandedAddress, type HandedFile, PlatformError } from "../platform.ts";
import { chooseFiles } from "./file-chooser.ts";
import { waitingAt } from "./handed-files.ts";
import { pagePictures } from "./pictures.ts";

/** Of all downloads that begin within a second, the browser drops those after the tenth without a word. */
const mostAtOnce = 10;

export function pageDesk(browser: Browser, clipboard: HostClipboard): Desk {
  return {
    copy: (text) => navigator.clipboard.writeText(text),
    async copyPicture(picture) {
      const png = pagePictures.scaled(picture, { longest: Infinity, quality: 100, type: "image/png" });
      // The clipboard is asked at once, and waits for the picture: a large one takes longer than the tap counts.
      const blob = png.then(({ bytes }) => new Blob([bytes as BlobPart], { type: "image/png" }));
      await Promise.all([blob, navigator.clipboard.write([new ClipboardItem({ "image/png": blob })])]);
    },
    paste: () => navigator.clipboard.readText(),
    async clipboardFiles() {
      // Files go first: beside a file, some systems have a picture of its icon.
      const copied = waitingAt(await clipboard.files());
      if (copied.files.length > 0 || copied.folders > 0) return copied;
      const type = "image/png";
      const item = (await navigator.clipboard.read()).find(({ types }) => types.includes(type));
      if (!item) return copied;
      const picture = chosenFile(new File([await item.getType(type)], "pasted.png", { type }));
      return { files: [{ ...picture, open: async () => picture }], folders: 0 };
    },
    async share({ file, picture, ...words }) {
      if (!("share" in navigator)) throw new PlatformError("not-available", "this browser can't share");
      const handed = picture ? { name: picture.name, type: "image/png", bytes: picture.png } : file;
      const files = handed ? [await fileOf(handed)] : [];
      return offer(files.length > 0 && navigator.canShare?.({ files }) ? { ...words, files } : words);
    },
    async handOver(handed, text) {
      const files = await Promise.all(handed.map(fileOf));
      // Browsers offer sharing, but refuse most kinds of files, so ask about these very ones.
      const what = text ? { files, text } : { files };
      const shared = navigator.canShare?.(what) ? await offer(what).catch(() => {}) : undefined;
      if (shared !== undefined) return shared ? "shared" : undefined;
      if (text) files.push(new File([text], "Messages.txt", { type: "text/plain" }));
      for (const [at, file] of files.entries()) {
        if (at > 0 && at % mostAtOnce === 0) await new Promise((resolve) => setTimeout(resolve, 1100));
        save(file);
      }
      return "saved";
    },
    chooseFiles,
    openUpi: (payment) => browser.openUpi(payment),
    async openSiteSettings(words) {
      if (hasAddressBar()) return false;
      const opened = window.open("/site-settings.html");
      if (!opened) return false;
      // The browser copies there what lets this window in, and from there the user can go anywhere.
      opened.sessionStorage.clear();
      window.addEventListener("pagehide", () => opened.close());
      opened.addEventListener("load", () => {
        const { body } = opened.document;
        body.textContent = words;
        Object.assign(body.style, { font: "20px/1.5 sans-serif", margin: "40px" });
      });
      return true;
    },
    async open(address) {
      // The application's own window has a profile of its own, in which the user is signed in to nothing.
      if (!hasAddressBar()) return browser.openTab(address);
      // With "noopener", `window.open` doesn't tell whether it was blocked. Browsers block it when no tap has caused
      // it.
      if (navigator.userActivation?.isActive === false)
        throw new PlatformError("not-available", "only a tap opens a window");
      window.open(address, "_blank", "noopener,noreferrer");
    },
  };
}

/** The application's own window has none. */
function hasAddressBar(): boolean {
  return matchMedia("(display-mode: browser)").matches;
}

async function fileOf({ name, type, ...content }: HandedFile | HandedAddress): Promise<File> {
  if ("bytes" in content) return new File([content.bytes as BlobPart], name, { type });
  const answer = await fetch(content.address);
  if (!answer.ok) throw new PlatformError("missing", `${answer.status}`);
  // The browser keeps what is large on the disk.
  return new File([await answer.blob()], name, { type });
}

async function offer(what: ShareData): Promise<boolean> {
  try {
    await navigator.share(what);
    return true;
  } catch (error) {
    // The second one: its sheet is open already.
    if (["AbortError", "InvalidStateError"].includes((error as Error).name)) return false;
    throw error;
  }
}

function save(file: File): void {
  const href = URL.createObjectURL(file);
  Object.assign(document.createElement("a"), { href, download: file.name }).click();
  URL.revokeObjectURL(href);
}
