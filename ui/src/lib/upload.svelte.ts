/** The operator has taken back what the panel had not yet received, so nothing has changed. */
export class Cancelled extends Error {}

let underWay = $state.raw<XMLHttpRequest>()
let share = $state(0)

/** How much of a long body has gone, from 0 to 1; undefined while none is under way. */
export const sentShare = () => (underWay ? share : undefined)
/** Once the panel has everything, nothing can be taken back. */
export const cancelUpload = () => underWay?.abort()

/** For a long body, which travels for minutes on a slow line: unlike `fetch` it tells how far that is. */
export const upload = (address: string, headers: Headers, body: Blob | string) =>
  new Promise<Response>((resolve, reject) => {
    const request = new XMLHttpRequest()
    request.open('POST', address)
    headers.forEach((value, name) => request.setRequestHeader(name, value))
    request.responseType = 'blob'
    request.onload = () => resolve(new Response(request.response, request))
    request.onerror = () => reject(new TypeError())
    request.onabort = () => reject(new Cancelled())
    request.upload.onprogress = ({ loaded, total }) => (share = loaded / total)
    request.upload.onloadend = () => (underWay = undefined)
    share = 0
    underWay = request
    request.send(body)
  })
