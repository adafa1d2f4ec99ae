/*
 * Finds the outlines of one face in a photo with the Human library and returns them under the
 * names in which they are stored. Requests for the detector's models are first redirected to the
 * addresses that the build gave them; then the detector runs with everything but face detection
 * and mesh switched off.
 */
import { Human } from "@vladmandic/human";

/**
 * Maps each model's path in the package to its built address. Only addresses are loaded here, not
 * the models.
 */
const models = import.meta.glob<string>(
  "/node_modules/@vladmandic/human/models/{blazeface,facemesh}.{json,bin}",
  { eager: true, query: "?url", import: "default" },
);

/** What the detector calls the outlines that a face is made of, by the names under which they are stored. */
const outlines = {
  face: ["silhouette"],
  leftEye: ["leftEyeUpper0", "leftEyeLower0"],
  rightEye: ["rightEyeUpper0", "rightEyeLower0"],
  leftEyebrowTop: ["leftEyebrowUpper"],
  rightEyebrowTop: ["rightEyebrowUpper"],
  upperLipTop: ["lipsUpperOuter"],
  lowerLipBottom: ["lipsLowerOuter"],
  upperLipBottom: ["lipsUpperInner"],
  lowerLipTop: ["lipsLowerInner"],
  noseBridge: ["midwayBetweenEyes", "noseTip"],
  noseBottom: ["noseRightCorner", "noseBottom", "noseLeftCorner"],
} as const;

export async function findLandmarks(photo: ImageData): Promise<Record<string, unknown> | undefined> {
  // Has to come before detect, which fetches the models.
  servePackagedModels();
  const off = { enabled: false };
  const detector = new Human({
    backend: "cpu",
    modelBasePath: "/models/",
    warmup: "none",
    cacheModels: false,
    cacheSensitivity: 0,
    debug: false,
    async: false,
    filter: off,
    body: off,
    hand: off,
    gesture: off,
    object: off,
    segmentation: off,
    face: {
      enabled: true,
      detector: { rotation: false, maxDetected: 1 },
      mesh: { enabled: true },
      iris: off,
      emotion: off,
      description: off,
      antispoof: off,
      liveness: off,
      attention: off,
    },
  });
  const { error, face } = await detector.detect(photo);
  if (error) throw new Error(error);
  // Without a face there is no first entry, and the answer is undefined rather than an error.
  const annotations = face[0]?.annotations;
  if (!annotations) return undefined;
  // Points become one flat list and lose their depth: [[1, 2, 9], [3, 4, 9]] gives [1, 2, 3, 4].
  // Parts are joined in the order listed above, and one that is missing adds nothing.
  const found = Object.entries(outlines).map(([name, parts]) => [
    name,
    parts.flatMap((part) => (annotations[part] ?? []).flatMap(([x = 0, y = 0]) => [x, y])),
  ]);
  return { engine: "mlkit", ...Object.fromEntries(found) };
}

/** The detector asks for its models by their names, and the build has given them others. */
function servePackagedModels(): void {
  // Kept from before the replacement, which would otherwise call itself without end.
  const load = self.fetch.bind(self);
  self.fetch = (asked, options) => {
    const name = String(asked instanceof Request ? asked.url : asked)
      .split("/")
      .at(-1);
    // "/models/facemesh.json" is looked up as "facemesh.json". The slash in front makes the whole
    // name match, and a request for anything else goes on unchanged.
    const address = Object.entries(models).find(([path]) => path.endsWith(`/${name}`))?.[1];
    return load(address ?? asked, options);
  };
}
