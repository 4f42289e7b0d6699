/** Takes the images that other programs ask the client to edit, and lists them. */

sample.section('image-edit', '图片编辑', ({ element, row }) => {
  const showImages = row('images', '收到的图片')
  // Maps each delivery's id to its line in the list: name and size, or the error's code.
  const taken = new Map()

  async function take({ deliveryId, image, error }) {
    if (taken.has(deliveryId)) return
    // Noted before the first await, so that an overlapping `takeAll` skips this delivery.
    taken.set(deliveryId, error?.code ?? `${image.name} ${image.size}`)
    if (image) {
      const { bytes } = await orvoImageEdit.read(deliveryId)
      // `atob` gives one character per byte, so the character codes are the image's bytes.
      const content = Uint8Array.from(atob(bytes), character => character.charCodeAt(0))
      const src = URL.createObjectURL(new Blob([content], { type: image.mime }))
      element.append(Object.assign(new Image(), { src }))
    }
    // A delivery that came with an error is acknowledged too, with false.
    await orvoImageEdit.acknowledge(deliveryId, !!image)
    showImages([...taken.values()].join('\n'))
  }

  async function takeAll() {
    const { deliveries = [] } = await orvoImageEdit.state()
    for (const delivery of deliveries) await take(delivery)
  }

  // Subscribed before the first read, so news that arrives during it is not missed. Each notice
  // reads the whole state again.
  window.orvoImageEdit?.subscribe(takeAll)
  if (window.orvoImageEdit) return takeAll()
})
