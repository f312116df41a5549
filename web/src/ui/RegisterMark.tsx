/** As printers set it where the colours of a sheet have to meet: here a picture is still missing. */
export function RegisterMark() {
  return (
    <svg viewBox="0 0 40 40" aria-hidden="true">
      <circle cx="20" cy="20" r="11" />
      <path d="M20 2v36M2 20h36" />
    </svg>
  )
}
