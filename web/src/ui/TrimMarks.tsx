import './trim-marks.css'

/**
 * Two strokes at each corner of the positioned element around them, as on a press sheet: what is inside
 * belongs together. Their length and distance are `--trim-length` and `--trim-gap`.
 */
export function TrimMarks() {
  return (
    <span className="trim" aria-hidden="true">
      <i />
      <i />
      <i />
      <i />
    </span>
  )
}
