#include "edits/routes.h"

#include "edits/complete.h"
#include "edits/compose.h"
#include "edits/jobs.h"
#include "edits/outpaint.h"
#include "edits/pixel_operations.h"
#include "edits/subjects.h"
#include "edits/wanx.h"

std::vector<http::Route> edits_routes()
{
    constexpr auto limit = 512 * http::mib;
    constexpr auto shown = http::InternalFailures::shown;
    return {
        {"GET", "/api/ai-canvases/{id}/jobs", handle_list_canvas_jobs, limit, shown},
        {"POST", "/api/ai-canvases/{id}/jobs", handle_create_canvas_job, limit, shown},
        {"GET", "/api/ai-canvases/{id}/jobs/{request_id}", handle_get_canvas_job, limit, shown},
        {"POST", "/api/ai-canvases/{id}/jobs/{request_id}", handle_report_canvas_job, limit, shown},
        {"GET", "/api/ai-canvases/{id}/jobs/{request_id}/wanx", handle_wanx_status, limit, shown},
        {"POST", "/api/ai-canvases/{id}/jobs/{request_id}/wanx", handle_wanx_submit, limit, shown},
        {"GET", "/api/ai-canvases/{id}/outpaint", handle_outpaint_status, limit, shown},
        {"POST", "/api/ai-canvases/{id}/outpaint", handle_outpaint_submit, limit, shown},
        {"POST", "/api/generate/local-edit/compose", handle_compose_local_edit, limit, shown},
        {"POST", "/api/ai-canvases/{id}/crop", handle_crop, limit, shown},
        {"POST", "/api/ai-canvases/{id}/extract", handle_extract, limit, shown},
        {"POST", "/api/ai-canvases/{id}/magic-wand", handle_magic_wand, limit, shown},
        {"POST", "/api/ai-canvases/{id}/mask-composite", handle_mask_composite, limit, shown},
        {"POST", "/api/ai-canvases/{id}/subjects", handle_subjects, limit, shown},
        {"POST", "/api/ai-canvases/{id}/sam2", handle_sam2, limit, shown},
    };
}
