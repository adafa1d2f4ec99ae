/** Whether this window can play it: a video also has to show something. */
export async function canPlay(bytes: Uint8Array, kind: "audio" | "video"): Promise<boolean> {
  const player = document.createElement(kind);
  const address = URL.createObjectURL(new Blob([bytes as BlobPart]));
  try {
    return await new Promise<boolean>((resolve) => {
      // A video without a picture has a `videoWidth` of 0 and is refused. Sound passes as soon as
      // its data loads.
      player.addEventListener("loadeddata", () =>
        resolve(!(player instanceof HTMLVideoElement) || player.videoWidth > 0),
      );
      player.addEventListener("error", () => resolve(false));
      // The source is set last, when both listeners are already there to hear the outcome.
      Object.assign(player, { preload: "auto", muted: true, src: address });
    });
  } finally {
    // Runs on either outcome, so the player lets go of the data before its address is revoked.
    player.removeAttribute("src");
    player.load();
    URL.revokeObjectURL(address);
  }
}
