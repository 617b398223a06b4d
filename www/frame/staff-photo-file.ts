/**
 * Turns an image file into a 128 by 128 JPEG data URL by way of a temporary object URL and a
 * canvas. An undecodable file or a missing 2D context rejects with a short error for the caller to
 * handle.
 */
const QUALITY = 0.85
const SIDE_PX = 128

/** The centred square of a picture, small enough to be kept with the settings. */
export async function cropStaffPhoto(file: Blob): Promise<string> {
  const address = URL.createObjectURL(file)
  try {
    const image = new Image()
    image.src = address
    await image.decode().catch(() => {
      throw new Error('image')
    })
    const canvas = document.createElement('canvas')
    canvas.width = canvas.height = SIDE_PX
    const context = canvas.getContext('2d')
    if (!context) throw new Error('canvas')
    const { naturalWidth: width, naturalHeight: height } = image
    const side = Math.min(width, height)
    // A picture of 640 by 480 gives a side of 480 and starts at x 80, y 0, which drops 80 pixels
    // left and right.
    context.drawImage(image, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE_PX, SIDE_PX)
    return canvas.toDataURL('image/jpeg', QUALITY)
  } finally {
    // Runs on failure too; otherwise the file would stay in memory as long as the page lives.
    URL.revokeObjectURL(address)
  }
}
